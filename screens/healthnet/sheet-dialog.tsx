import type { ReactNode } from 'react';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered, type QueryState } from '../ui/pages/states.tsx';
import { PrintPanel } from '../ui/print/print-panel.tsx';
import { SheetPreview, SheetsWithPanel } from '../ui/print/sheet-preview.tsx';

interface Props {
  title: ReactNode;
  by: QueryState<{ html: string; fileName: string }>;
  /** Above the button that prints. */
  head?: ReactNode;
  /** Further actions, under that button. */
  children?: ReactNode;
  onPrinted?(outcome: 'printed' | 'perhaps'): unknown;
  isDisabled?: boolean;
  onClose(): void;
}

/** Shows a sheet of the exchange with the CNS, to print it or to save it as a PDF. */
export function SheetDialog({ title, by, head, children, onPrinted, isDisabled, onClose }: Props) {
  return (
    <Dialog onClose={onClose} size="sheet" title={title}>
      <Answered by={by}>
        {({ html, fileName }) => (
          <SheetsWithPanel>
            <SheetPreview html={html} />
            <div>
              {head}
              <PrintPanel
                paper={async () => ({ html, fileName })}
                isDisabled={isDisabled}
                onPrinted={onPrinted ?? onClose}
              >
                {children}
              </PrintPanel>
            </div>
          </SheetsWithPanel>
        )}
      </Answered>
    </Dialog>
  );
}
