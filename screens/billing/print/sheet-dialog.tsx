import { Dialog } from '../../ui/dialog.tsx';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { SheetPreview, SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';
import { Answered, type QueryState } from '../../ui/states.tsx';

interface Props<Answer> {
  /** Also the PDF's name. */
  title: string;
  by: QueryState<Answer>;
  htmlOf(answer: NonNullable<Answer>): string;
  onClose(): void;
}

/** Previews a list or a letter, to print it or to save it as a PDF. */
export function SheetDialog<Answer>({ title, by, htmlOf, onClose }: Props<Answer>) {
  return (
    <Dialog onClose={onClose} size="sheet" title={title}>
      <Answered by={by}>
        {(answer) => {
          const html = htmlOf(answer);
          return (
            <SheetsWithPanel>
              <SheetPreview html={html} />
              <PrintPanel paper={async () => ({ html, fileName: title })} onPrinted={onClose} />
            </SheetsWithPanel>
          );
        }}
      </Answered>
    </Dialog>
  );
}
