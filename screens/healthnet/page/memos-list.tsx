/*
 * Shows fee notes page by page, filtered by a segment from the address and a typed search.
 * MemosList holds the filters and the page positions and asks for one page; Memos draws the answer
 * as a table, looking up the file, patient, problem and earlier number of each note in the same
 * answer. From a row the user can open the note, its billing file or a reminder that is due. A
 * change of filter has to reset the pages, because their positions belong to the previous list.
 */
import { Anchor, Badge, Button, Group, Text, TextInput } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconSearch } from '@tabler/icons-react';
import { keepPreviousData } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { printedDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { billingPeriod } from '#shared/healthnet/billing-month.ts';
import { cnsLines, dueReminder, lastDayOf, memoState, sumOf } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo } from '#shared/healthnet/records.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { type AnswerOf, type InputOf, useAnswer } from '../../data/operations.ts';
import { type Text as ScreenText, text } from '../../data/text.ts';
import { PatientName } from '../../patients/search/patient-name.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { MemoBadge } from '../memo/memo-badge.tsx';
import { sessionProblemText } from '../memo/session-problem.ts';
import { openHealthNetModal } from '../modals.ts';
import { monthName } from '../names.ts';
import { reminderTitles } from '../reminder-levels.ts';
import { BillingActions } from './billing-actions.tsx';

/**
 * Taken from the operation's own types, so a segment added there must get a label below before
 * this compiles.
 */
type Segment = NonNullable<InputOf<'find-healthnet-memos'>['segment']>;
type Found = AnswerOf<'find-healthnet-memos'>;

const segments: Record<Segment, ScreenText> = {
  all: text('healthNet.segment.all', 'Tous'),
  send: text('healthNet.segment.send', 'À envoyer'),
  sent: text('healthNet.segment.sent', 'Envoyés'),
  contested: text('healthNet.segment.contested', 'Contestés'),
  unpaid: text('healthNet.segment.unpaid', 'À payer par le patient'),
};

/**
 * Also the test for the last page: fewer rows than this disable the button for older ones, and the
 * pager appears only if the total is greater.
 */
const PAGE = 200;

/** The fee notes, the newest first. A practice may have tens of thousands, so they come in pages. */
export function MemosList() {
  const { t } = useTranslation();
  const [query, setQuery] = useSearchParams();
  const asked = query.get('segment');
  // Without a segment in the address all fee notes are shown.
  const segment: Segment = asked && asked in segments ? (asked as Segment) : 'all';
  const [typed, setTyped] = useState('');
  // The search waits until typing has paused for 250 ms, so there isn't a request for each letter.
  const [search] = useDebouncedValue(typed, 250);
  // The number before which each later page begins.
  const [pages, setPages] = useState<readonly number[]>([]);
  // The last entry of pages is where the current page begins. If the first page ends with number
  // 801, going on makes pages [801] and asks for what lies before 801; going back removes it, and
  // an undefined start means the first page. The previous answer stays on screen while the next
  // one loads.
  const found = useAnswer(
    'find-healthnet-memos',
    { segment, text: search, before: pages.at(-1), count: PAGE },
    { placeholderData: keepPreviousData },
  );
  return (
    <>
      <BillingActions />
      <Group mb="sm" gap="sm">
        <SegmentedControl
          aria-label={t('healthNet.list.whichMemos', 'Mémoires affichés')}
          data={Object.entries(segments).map(([value, { key, french }]) => ({
            value,
            label: t(key, french),
          }))}
          value={segment}
          onChange={(chosen) => {
            // A position from the old segment could skip the start of the new one.
            setPages([]);
            // The tab is written again because the whole query is replaced; without it the page
            // would go back to the prescriptions.
            setQuery({ tab: 'memoires', segment: chosen }, { replace: true });
          }}
        />
        <TextInput
          aria-label={t('healthNet.list.search', 'Patient ou numéro')}
          placeholder={t('healthNet.list.search', 'Patient ou numéro')}
          leftSection={<IconSearch size={16} />}
          value={typed}
          onChange={({ currentTarget }) => {
            // Back to the first page at once, before the delayed search text follows.
            setPages([]);
            setTyped(currentTarget.value);
          }}
        />
      </Group>
      <Answered by={found}>{(answer) => <Memos {...answer} />}</Answered>
      {found.data && found.data.total > PAGE && (
        <Group justify="center" mt="sm" gap="sm" data-testid="healthnet-pager">
          <Button variant="default" disabled={!pages.length} onClick={() => setPages(pages.slice(0, -1))}>
            {t('healthNet.list.newer', 'Plus récents')}
          </Button>
          <Button
            variant="default"
            disabled={found.data.memos.length < PAGE}
            onClick={() => setPages([...pages, found.data.memos.at(-1)!.number])}
          >
            {t('healthNet.list.older', 'Plus anciens')}
          </Button>
        </Group>
      )}
    </>
  );
}

function Memos({ memos, files, patients, problems, numbers }: Found) {
  const { t } = useTranslation();
  const today = useToday();
  const config = useAnswer('get-healthnet-config', {}).data?.config;
  // Undefined until the config is there; meanwhile FileLink names no later month.
  const period = config && billingPeriod(today, config);
  const fileOf = ({ fileId }: HealthNetMemo) => files.find(({ id }) => id === fileId);
  // A patient who isn't in the answer gives an empty name instead of an error.
  const nameOf = ({ patientId }: HealthNetMemo) => (patients[patientId] ? fullName(patients[patientId]) : '');
  return (
    <DataTable
      label={t('healthNet.tabs.memoires', 'Mémoires')}
      rows={{ data: memos, error: null, isFetching: false, refetch: () => {} }}
      keyOf={({ id }) => id}
      onOpen={({ id, patientId, deletedAt }) =>
        !deletedAt && openHealthNetModal('memo', { patientId, memoId: id })
      }
      empty={<Empty>{t('healthNet.list.noMemo', 'Aucun mémoire ici.')}</Empty>}
      columns={[
        {
          title: t('healthNet.list.number', 'N°'),
          width: '7rem',
          value: ({ number }) => number,
        },
        {
          title: t('healthNet.sessions.date', 'Date'),
          room: 'some',
          width: '7rem',
          value: ({ date }) => date,
          show: ({ date }) => printedDay(date),
        },
        {
          title: t('healthNet.list.patient', 'Patient'),
          isName: true,
          // What the other columns and the scrollbar leave, which take 62rem together. Else the sum due would stand
          // under the buttons.
          width: 'clamp(9rem, 100cqw - 62.1rem, 22rem)',
          value: nameOf,
          show: (memo) => (
            <PatientName
              surname={patients[memo.patientId]?.surname}
              fullName={nameOf(memo)}
              firstName={patients[memo.patientId]?.name}
            />
          ),
        },
        {
          title: t('healthNet.files.state', 'État'),
          width: '13rem',
          // The state itself, even where the cell shows a problem in its place.
          value: (memo) => memoState(memo, fileOf(memo)).state,
          show: (memo) => {
            // A problem that blocks billing takes the place of the state badge, and its full
            // reason is in the title of the red one.
            const problem = problems[memo.id];
            // rebillOf is an id, and numbers gives the number to print for it. The remark is left
            // out if either is missing.
            const before = memo.rebillOf && numbers[memo.rebillOf];
            if (!problem)
              return (
                <>
                  <MemoBadge state={memoState(memo, fileOf(memo)).state} />
                  {before && (
                    <Text span size="sm" c="dimmed" ml="xs">
                      {t('healthNet.memo.rebillOf', 'reprend n° {{number}}', { number: before })}
                    </Text>
                  )}
                </>
              );
            return (
              <Badge variant="light" color="red" title={sessionProblemText(problem)}>
                {t('healthNet.memoState.blocked', 'À corriger')}
              </Badge>
            );
          },
        },
        {
          title: t('healthNet.files.billing', 'Décompte'),
          room: 'medium',
          width: '8.25rem',
          // Undefined for a note that isn't in a file.
          value: (memo) => fileOf(memo)?.period,
          show: (memo) => <FileLink memo={memo} files={files} period={period} />,
        },
        {
          title: t('healthNet.memo.cnsPart', 'Part CNS'),
          room: 'medium',
          width: '6.75rem',
          align: 'end',
          value: (memo) => sumOf(cnsLines(memo), 'net'),
          // The amount is shown for the mode TP alone; the others get a dash, although the value
          // above is still computed.
          show: (memo) => (memo.mode === 'TP' ? shownAmount(sumOf(cnsLines(memo), 'net')) : '—'),
        },
        {
          title: t('healthNet.memo.due', 'Dû par le patient'),
          width: '9rem',
          align: 'end',
          value: (memo) => openDue(memo, fileOf(memo)),
          // The pattern is anchored at both ends, so only an exact "0,00" becomes a dash and
          // "10,00" or "100,00" stay as they are.
          show: (memo) => shownAmount(openDue(memo, fileOf(memo))).replace(/^0,00$/, '—'),
        },
      ]}
      actions={(memo) => {
        // Without a level there is no button. With one, the same level picks the button's title
        // and goes to the dialog.
        const level = dueReminder(memo, fileOf(memo), today);
        return (
          level && (
            <Button
              size="xs"
              variant="light"
              onClick={() =>
                openHealthNetModal('rappel', { patientId: memo.patientId, memoId: memo.id, level })
              }
            >
              {t(reminderTitles[level].key, reminderTitles[level].french)}
            </Button>
          )
        );
      }}
      actionsWidth="10rem"
    />
  );
}

/**
 * What can be asked of the patient now: with 1250 cents due on a note that isn't collectable yet,
 * this gives 0 and the column a dash.
 */
function openDue(memo: HealthNetMemo, file: Found['files'][number] | undefined): number {
  const { due, isCollectable } = memoState(memo, file);
  return isCollectable ? due : 0;
}

interface FileLinkProps {
  memo: HealthNetMemo;
  files: Found['files'];
  /** The month that is billed now. */
  period: string | undefined;
}

/** The billing file of a memo, or the month in which it will be billed if that is a later one. */
function FileLink({ memo, files, period }: FileLinkProps) {
  const { t } = useTranslation();
  // The file that the note is in now goes before one that was rejected, so the rejected one shows
  // only while there is no other.
  const file = files.find(({ id }) => id === (memo.fileId ?? memo.rejectedFileId));
  if (!file?.period) {
    // The month of the note's last day: "2026-12-03" gives "2026-12".
    const month = lastDayOf(memo).slice(0, 7);
    // Year and month with leading zeros compare correctly as text: "2026-12" comes after
    // "2026-11", and "2027-01" after both. A month that is current or past, or a state other than
    // ready, leaves the cell empty.
    const isLater = period && month > period && memoState(memo, undefined).state === 'ready';
    return isLater && <Text c="dimmed">{monthName(month)}</Text>;
  }
  // A rejected file shows that word instead of its month, but still opens.
  const isRejected = file.state === 'rejected';
  return (
    <Anchor
      component="button"
      type="button"
      size="sm"
      c={isRejected ? 'var(--mantine-color-error)' : undefined}
      onClick={(event) => {
        // Keeps the click from reaching the row as well, which opens the fee note.
        event.stopPropagation();
        openHealthNetModal('file', { fileId: file.id });
      }}
    >
      {isRejected ? t('healthNet.files.rejected', 'Rejeté') : monthName(file.period)}
    </Anchor>
  );
}
