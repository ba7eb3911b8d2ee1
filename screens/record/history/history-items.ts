import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { Origin, PatientAggregateHistory } from '#shared/records/aggregate.ts';
import { authorKey, isRecordDocumentKind, recordKinds } from '#shared/records/kinds.ts';
import { loadedAhead, useExtensions } from '../../shell/extensions.tsx';
import { useDelayElapsed } from '../../ui/pages/delay-elapsed.ts';
import { historyKinds } from '../extension-points.ts';
import { useRecordSettings } from '../layout/record-layout.ts';
import { useColleaguesHistory, useOwnHistory } from '../store/history.ts';
import { useBmiFormula } from '../store/record.ts';
import type { AddedMembers, HistoryEntry, HistoryItem } from './history-kind.ts';

/** The rows wait so long for what is added to them. It then comes later. */
const LONGEST_WAIT_MS = 1000;

/** The patient's own and the colleagues' rows, newest first. `items` is undefined until the own history is there. */
export function useHistoryItems(patientId: number) {
  const { t } = useTranslation();
  const bmiFormula = useBmiFormula();
  const letterPreviewChars = useRecordSettings().data?.historyActions.letterPreviewChars;
  const declared = useExtensions(historyKinds);
  const kinds = useQuery({
    queryKey: ['history-kinds', {}, null],
    queryFn: () => Promise.all(declared.map(({ load }) => load())),
    initialData: () => loadedAhead(declared),
    staleTime: Infinity,
    gcTime: Infinity,
  });
  const own = useOwnHistory(patientId);
  // The list of kinds never changes, so the hooks are called in a fixed order.
  const added = declared.flatMap(({ useAddition, addition }) => {
    if (!useAddition) return [];
    const { data, error, isLoading, refetch } = useAddition(patientId);
    return { data, error, isLoading, refetch, addition };
  });
  const additions = added.map(({ data }) => data);
  const hasWaited = useDelayElapsed(LONGEST_WAIT_MS);
  const isComplete = hasWaited || !added.some(({ isLoading }) => isLoading);
  const others = useColleaguesHistory(patientId);
  // An answer without colleagues must not rebuild the rows.
  const colleagues = others.data?.colleagues.length ? others.data.colleagues : undefined;
  const items = useMemo(() => {
    if (!own.data || !kinds.data || !isComplete) return undefined;
    const itemsOf = (history: PatientAggregateHistory & AddedMembers, origin: Origin | null): HistoryItem[] =>
      kinds.data.flatMap((rows) =>
        rows.entries(history, { t, bmiFormula, letterPreviewChars }).map((entry) => ({
          ...entry,
          key: `${origin?.doctorCode ?? ''}:${entry.key}`,
          ...{ origin, rows, author: authorOf(entry, history) },
        })),
      );
    const ofColleagues = (colleagues ?? []).flatMap((history) =>
      itemsOf(history, { doctorCode: history.doctorCode, doctorName: history.doctorName }),
    );
    const all: PatientAggregateHistory & AddedMembers = Object.assign({}, own.data, ...additions);
    return newestFirst([...itemsOf(all, null), ...ofColleagues]);
  }, [own.data, colleagues, kinds.data, isComplete, t, bmiFormula, letterPreviewChars, ...additions]);
  const answered = [own, others, ...added].filter(({ data }) => data).length;
  const failed = [own, kinds].find(({ error, data }) => error && !data);
  return { items, answered, own, others, added, failed };
}

/** Returns undefined for a row that is no record document, such as a file. */
export function recordDocumentOf({ document, unlisted }: HistoryEntry) {
  const { kind, id } = document ?? unlisted ?? {};
  return kind && id && isRecordDocumentKind(kind) ? { kind, id } : undefined;
}

function authorOf(entry: HistoryEntry, { authors }: PatientAggregateHistory) {
  const stored = recordDocumentOf(entry);
  const key = stored ? authorKey(recordKinds[stored.kind].table, stored.id) : entry.authorKey;
  return key ? authors[key] : undefined;
}

const timeOf = ({ date }: HistoryItem) =>
  date && /^\d{4}-\d\d-\d\d/.test(date) ? date.replace('T', ' ') : '';

/** A row without a readable date comes last. */
function newestFirst(items: readonly HistoryItem[]): HistoryItem[] {
  const dated = items.map((item) => ({ item, time: timeOf(item) }));
  return dated.sort(({ time: a }, { time: b }) => (a === b ? 0 : a < b ? 1 : -1)).map(({ item }) => item);
}

export const dayOf = (item: HistoryItem): string => timeOf(item).slice(0, 10);

/** The rows of one category. Under "Diagnostic", for example, a consultation shows only its diagnosis. */
export const itemsOfCategory = (items: readonly HistoryItem[], category: string): HistoryItem[] =>
  items
    .filter(({ categories }) => categories.includes(category))
    .map((item) => ({
      ...item,
      lines() {
        const all = item.lines();
        const own = all.filter((line) => line.category === category);
        return own.length > 0 ? own : all;
      },
    }));
