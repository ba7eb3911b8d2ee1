/*
 * Connects a TIFF opened in a worker to the page list. The effect opens the file, stores its pages
 * once they are counted, and ends the worker when the blob changes or the viewer unmounts.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ExplainedError } from '../../data/refusals.ts';
import { PageList, type Pages } from './page-list.tsx';
import { openTiff } from './tiff.ts';
import type { ViewerProps } from './viewer.ts';

/** Scans and faxes, which may have many pages. */
export function TiffView({ blob, onUnreadable }: ViewerProps) {
  const { t } = useTranslation();
  const [pages, setPages] = useState<Pages | null>(null);
  useEffect(() => {
    const tiff = openTiff(blob);
    tiff.pages.then(setPages, () =>
      onUnreadable(new ExplainedError(t('preview.imageDamaged', 'Cette image est illisible.'))),
    );
    return tiff.close;
  }, [blob]);
  return <PageList pages={pages} />;
}
