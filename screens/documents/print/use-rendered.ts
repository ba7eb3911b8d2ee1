/*
 * Turns a row into printable markup in an effect and hands back the markup or the error, whichever
 * finished last; an error drops the earlier markup.
 */
import { useEffect, useState } from 'react';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { PageContext, PrintChoices } from '#shared/documents/pages/context.ts';
import { renderRecord } from '#shared/documents/pages/render.ts';
import type { RowOf } from '#shared/documents/pages/row-of.ts';
import { printable } from '#shared/documents/print.ts';

/** Renders a row's pages. `html` is the last finished render, so it is only for showing. */
export function useRendered(
  kind: DocumentKind,
  row: RowOf<DocumentKind> & { id?: number },
  context: PageContext,
  choices: PrintChoices,
) {
  const [outcome, setOutcome] = useState<{ html?: string; error?: Error }>({});
  useEffect(() => {
    // A slow older render must not overwrite a newer one. The cleanup flips this flag when an
    // input changes or the component unmounts. Inputs are compared by reference, so a `context`
    // built anew on each render would restart the work endlessly.
    let isLatest = true;
    renderRecord(kind, row, { ...context, ...choices })
      .then(printable)
      .then(
        (html) => isLatest && setOutcome({ html }),
        (error) => isLatest && setOutcome({ error }),
      );
    return () => {
      isLatest = false;
    };
  }, [kind, row, context, choices]);
  return outcome;
}
