import { useElementSize } from '@mantine/hooks';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Loading } from '../pages/states.tsx';
import classes from './sheet-preview.module.css';

/** A4 at the resolution of screens. */
const SHEET = { width: 794, height: 1123 };

/** The sheets of a document as they will lie in the printer, scaled so that a whole sheet is in view. */
export function SheetPreview({ html }: { html: string | undefined }) {
  const { t } = useTranslation();
  const { ref, width, height: room } = useElementSize();
  const [height, setHeight] = useState(SHEET.height);
  const scale = Math.min(1, width / SHEET.width || 1, room / SHEET.height || 1);
  return (
    <div ref={ref} className={classes.desk}>
      <div className={classes.paper} style={{ width: SHEET.width * scale, height: height * scale }}>
        {!html && <Loading height="50vh" />}
        {html && (
          <iframe
            title={t('printers.preview', 'Aperçu')}
            sandbox="allow-same-origin"
            // The measured height is rounded: half a pixel too little would show scroll bars on the sheet.
            scrolling="no"
            srcDoc={html}
            tabIndex={-1}
            style={{ width: SHEET.width, height, transform: `scale(${scale})` }}
            onLoad={({ currentTarget }) =>
              setHeight(currentTarget.contentDocument?.body.scrollHeight ?? SHEET.height)
            }
          />
        )}
      </div>
    </div>
  );
}

/** The content of a print dialog: a `SheetPreview`, and a `PrintPanel` beside it. */
export const SheetsWithPanel = ({ children }: { children: ReactNode }) => (
  <div className={classes.withPanel}>{children}</div>
);
