import { Stack } from '@mantine/core';
import type { ReactNode } from 'react';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, type QueryState } from '../../ui/pages/states.tsx';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { SheetPreview, SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';

interface Props<Answer> {
  /** Also the PDF's name. */
  title: string;
  by: QueryState<Answer>;
  htmlOf(answer: NonNullable<Answer>): string;
  /** A warning above the page. */
  noticeOf?(html: string): ReactNode;
  onClose(): void;
}

/** Previews a list or a letter, to print it or to save it as a PDF. */
export function SheetDialog<Answer>({ title, by, htmlOf, noticeOf, onClose }: Props<Answer>) {
  return (
    <Dialog onClose={onClose} size="sheet" title={title}>
      <Answered by={by}>
        {(answer) => {
          const html = htmlOf(answer);
          return (
            <SheetsWithPanel>
              <Stack gap="md" mih={0}>
                {noticeOf?.(html)}
                <SheetPreview html={html} />
              </Stack>
              <PrintPanel paper={async () => ({ html, fileName: title })} onPrinted={onClose} />
            </SheetsWithPanel>
          );
        }}
      </Answered>
    </Dialog>
  );
}
