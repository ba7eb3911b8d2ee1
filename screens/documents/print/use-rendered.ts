import { useEffect, useMemo, useState } from 'react';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import { printable } from '#shared/documents/print.ts';
import type { PageContext, PrintChoices } from '#shared/documents/records/context.ts';
import { renderRecord } from '#shared/documents/records/render.ts';
import type { RowOf } from '#shared/documents/records/row-of.ts';

/** Renders a row's pages. `html` is the last finished render; what is printed must await `latest`. */
export function useRendered(
  kind: DocumentKind,
  row: RowOf<DocumentKind>,
  context: PageContext,
  choices: PrintChoices,
) {
  const [outcome, setOutcome] = useState<{ html?: string; error?: Error }>({});
  const latest = useMemo(
    () => renderRecord(kind, row, { ...context, ...choices }).then(printable),
    [kind, row, context, choices],
  );
  useEffect(() => {
    let isLatest = true;
    latest.then(
      (html) => isLatest && setOutcome({ html }),
      (error) => isLatest && setOutcome({ error }),
    );
    return () => {
      isLatest = false;
    };
  }, [latest]);
  return { ...outcome, latest };
}
