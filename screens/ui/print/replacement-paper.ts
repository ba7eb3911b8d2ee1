import { useEffect, useState } from 'react';

/** What a print step prints. `savePdf` replaces the usual export of `html`. */
export interface Paper {
  html: string;
  fileName: string;
  savePdf?(): Promise<void>;
}

/** Resolves to undefined if the usual pages stay. It must not reject. */
export type Replacement = Promise<Paper | undefined>;

/** Lets other pages, such as the CNS's originals, take the place of a print step's own. A print awaits `replacement`. */
export function useReplacementPaper() {
  const [replacement, replacePaper] = useState<Replacement>();
  const [replacedHtml, setReplacedHtml] = useState<string>();
  useEffect(() => {
    let isLatest = true;
    void Promise.resolve(replacement).then((paper) => isLatest && setReplacedHtml(paper?.html));
    return () => {
      isLatest = false;
    };
  }, [replacement]);
  return { replacement, replacedHtml, replacePaper };
}
