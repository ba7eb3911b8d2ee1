/*
 * Shows how one fixed-data field of a patient has changed, each change as a before and after
 * comparison in a dialog. Stored texts and, for the chronic treatment type alone, stored list
 * versions come from two queries. Both are turned into the same `Change` shape, merged, sorted by
 * date and drawn by one loop. A stored text holds only its own wording, so what replaced it is
 * taken from the next newer entry or from the caller's current text.
 */
import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import {
  type ChronicListState,
  type ChronicTreatmentListVersion,
  chronicLineTexts,
} from '#shared/records/chronic-lists.ts';
import { CHRONIC_TREATMENT_TYPE, type FixedDataType } from '#shared/records/fixed-data.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Empty, Loading } from '../../ui/pages/states.tsx';
import { ReadFailure } from '../page/read-failure.tsx';
import { linesOf, TextDiff } from './text-diff.tsx';

interface Props {
  patientId: number;
  type: FixedDataType;
  currentText: string;
  onRestored(text: string): void;
  onClose(): void;
}

/**
 * One comparison, whatever its source, with both sides already cut into lines for `TextDiff`.
 * Without `historyId` no restore button is drawn.
 */
interface Change {
  key: string;
  date: string;
  label?: string;
  /** Only a text can be restored, not a list. */
  historyId?: number;
  before: string[];
  after: string[];
}

/** Every change of one fixed-data field, newest first. */
export function FixedDataHistoryModal({ patientId, type, currentText, onRestored, onClose }: Props) {
  const { t } = useTranslation();
  const withLists = type.id === CHRONIC_TREATMENT_TYPE;
  // The newest entry is compared with `currentText`, so a history kept from an earlier opening
  // must count as stale at once.
  const texts = useAnswer('get-fixed-data-history', { patientId }, { staleTime: 0 });
  const lists = useAnswer('get-chronic-treatment-list-history', { patientId }, { enabled: withLists });
  // The failure is shown by the alert in the dialog through `restore.error`, so the handler itself
  // has nothing to do.
  const restore = useAction('restore-fixed-data', {
    onError: () => {},
    onSuccess({ restoredText }) {
      onRestored(restoredText ?? '');
      onClose();
    },
  });

  // The answer covers more than this type. It must be filtered before the pairing below, or `index
  // - 1` could point to another field's text.
  const entries = (texts.data ?? []).filter((entry) => entry.fixed_data_type_id === type.id);
  // This relies on the entries coming newest first. With entries B, A and current text C, the
  // changes are B to C and A to B. The final sort compares dates as text, so both sources must
  // write them in a form whose text order is their time order.
  const changes: Change[] = [
    ...entries.map((entry, index) => ({
      key: `text:${entry.id}`,
      date: entry.changed_at,
      label: withLists ? t('chronicTreatmentList.historyFreeText', 'Texte libre') : undefined,
      historyId: entry.id,
      before: linesOf(entry.text),
      after: linesOf(index === 0 ? currentText : entries[index - 1]!.text),
    })),
    ...((withLists && lists.data) || []).map((version) => listChange(version, t)),
  ].sort((one, other) => other.date.localeCompare(one.date));
  // A failed query counts against the empty message, so "no history" appears only when nothing
  // failed. Retrying asks again only for what failed.
  const failed = (withLists ? [texts, lists] : [texts]).filter(({ error }) => error);
  const isLoading = texts.isLoading || lists.isLoading;

  return (
    <Dialog
      size="wide"
      title={`${t('common.history', 'Historique')} — ${type.name}`}
      closeOnClickOutside
      onClose={onClose}
    >
      <Stack gap="lg">
        {failed.length > 0 && (
          <ReadFailure
            message={t('fixedDataHistoryModal.loadError', 'L’historique n’a pas pu être chargé.')}
            retry={() => failed.map((query) => query.refetch())}
          />
        )}
        {restore.error && (
          <Alert color="red">
            {t('fixedDataHistoryModal.restoreError', 'Le texte n’a pas pu être restauré.')}
          </Alert>
        )}
        {isLoading && <Loading />}
        {!isLoading && failed.length + changes.length === 0 && (
          <Empty>{t('common.noHistory', 'Aucun historique')}</Empty>
        )}
        {changes.map(({ key, date, label, historyId, before, after }) => (
          <div key={key}>
            <Group gap="sm" mb="xs">
              {historyId && (
                <Button
                  size="compact-xs"
                  variant="default"
                  disabled={restore.isPending}
                  onClick={() => restore.mutate({ historyId, patientId, typeId: type.id })}
                >
                  {t('common.restore', 'Restaurer')}
                </Button>
              )}
              <Text fw={600}>{printedMoment(date)}</Text>
              <Text c="dimmed">{label}</Text>
            </Group>
            <TextDiff before={before} after={after} />
          </div>
        ))}
      </Stack>
    </Dialog>
  );
}

/**
 * A null `after` means the list was deleted: the label says so and the right side stays empty, so
 * the old lines all show as removed.
 */
function listChange({ id, changed_at, before, after }: ChronicTreatmentListVersion, t: TFunction): Change {
  const name = (after?.name ?? before.name)?.trim();
  const label = name
    ? t('chronicTreatmentList.historyListLabel', 'Liste « {{name}} »', { name })
    : t('chronicTreatmentList.historyUnnamedList', 'Liste sans nom');
  // The name gets a line on both sides only when it differs, so that a change of name alone is
  // still visible in the comparison.
  const isRenamed = after !== null && after.name !== before.name;
  const lines = (state: ChronicListState) => [
    ...(isRenamed
      ? [t('chronicTreatmentList.historyName', 'Nom : {{name}}', { name: state.name ?? '—' })]
      : []),
    ...chronicLineTexts(state.lines),
  ];
  return {
    key: `list:${id}`,
    date: changed_at,
    label: after ? label : `${label} — ${t('chronicTreatmentList.historyDeleted', 'supprimée')}`,
    before: lines(before),
    after: after ? lines(after) : [],
  };
}
