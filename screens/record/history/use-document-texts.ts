/*
 * Runs two text searches for one patient and query and merges their answers into one map from
 * document key to text.
 */
import { useMemo } from 'react';
import { useAnswer } from '../../data/operations.ts';
import { documentKey } from './search.ts';

/** Searches the extracted texts of the doctor's own and the colleagues' documents. `found` is for `withDocumentTexts`. */
export function useDocumentTexts(patientId: number, query: string) {
  const options = { enabled: !!query };
  const own = useAnswer('find-document-texts', { patientId, query }, options);
  const others = useAnswer('find-colleagues-document-texts', { patientId, query }, options);
  // An answer that is still pending adds nothing, so the map can fill in two steps as the searches
  // come back.
  const found = useMemo(
    () =>
      new Map(
        [{ doctorCode: '', texts: own.data ?? {} }, ...(others.data?.colleagues ?? [])].flatMap((origin) =>
          Object.entries(origin.texts).map(([id, text]): [string, string] => [documentKey(origin, id), text]),
        ),
      ),
    [own.data, others.data],
  );
  return {
    found,
    hasFailed: !!(own.error || others.error || others.data?.failed.length),
    // Repeats both searches, even if just one of them failed.
    retry: () => Promise.all([own.refetch(), others.refetch()]),
  };
}
