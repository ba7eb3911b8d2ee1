/*
 * Shows the loaded list for checking, sends the import, and then shows what it did. The page asks
 * for the review under the chosen rules, and the answer brings back rows together with the rules
 * they go by; changing a rule asks again. Choices and typed e-mail addresses live in the inner
 * component and are sent only with the import. Once a result is there, from this window or in the
 * answer itself, it takes the place of the review until it is closed.
 */
import { Anchor, Badge, Button, Tabs } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import {
  choiceFor,
  type ListChoice,
  type ListRow,
  type ListRules,
  proposalFor,
} from '#shared/imports/lists/person.ts';
import { connectionProblemOf } from '../../data/connection-problem.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { type Text, text } from '../../data/text.ts';
import type { Key } from '../../ui/lists/long-table.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { useUnsaved } from '../../ui/pages/unsaved.ts';
import { useRefusedWork, WorkProgress } from '../../ui/pages/work-progress.tsx';
import { runSteps } from '../names.ts';
import { Conflicts } from './conflicts.tsx';
import { LeftOut } from './left-out.tsx';
import { PersonsTable } from './persons-table.tsx';
import { ListResult } from './result.tsx';
import { RulesControl, ScopeControl } from './rules-control.tsx';

/**
 * Derived from the operations' answers, so a change to an operation shows up here as a type error.
 */
export type Result = AnswerOf<'import-person-list'>;
/**
 * The review answer comes in two shapes; this keeps the one without a result, which is the list
 * still to be decided on.
 */
export type ReviewedList = Extract<AnswerOf<'review-person-list'>, { result?: never }>;
type Status = ListRow['status'];

/** The list that was read last: who is here already and what changes, who is new, and who must be asked about. */
export function ListReviewPage() {
  const { t } = useTranslation();
  // Undefined until the user changes a rule. Until then the rules shown are those that come with
  // the answer.
  const [rules, setRules] = useState<ListRules>();
  // The result of an import made in this window, kept with the id of its list because closing
  // needs that id.
  const [own, setOwn] = useState<{ id: string; result: Result } | null>(null);
  // While the answer for new rules is on its way, the former one stays in place, so the table,
  // tabs and choices don't vanish at each change of a rule.
  const review = useAnswer('review-person-list', { rules }, { placeholderData: (before) => before });
  const close = useAction('discard-person-list');
  // Another window may have loaded the next list already, or this one may have missed the answer.
  const imported = own ?? (review.data?.result && review.data);
  if (imported)
    return (
      <ListResult
        result={imported.result}
        onClose={() => {
          // Clearing the own copy alone may not do, because the review answer can hold a result
          // too; the list is therefore discarded by its id as well.
          setOwn(null);
          close.mutate({ id: imported.id });
        }}
      />
    );
  // An answer with a result has already returned above, so the test on list.result mainly narrows
  // the type for Review. The key on the list's id starts a new list with no choices, while a
  // change of rules on the same list keeps them.
  return (
    <Answered
      by={review}
      empty={
        <ListPage>
          <Empty
            action={
              <Anchor component={Link} to="/misc/import" underline="always">
                {t('personLists.choose', 'Choisir une liste')}
              </Anchor>
            }
          >
            {t('personLists.none', 'Aucune liste n’est chargée.')}
          </Empty>
        </ListPage>
      }
    >
      {(list) =>
        !list.result && (
          <Review
            key={list.id}
            list={list}
            onRules={setRules}
            onDone={(result) => setOwn({ id: list.id, result })}
          />
        )
      }
    </Answered>
  );
}

/**
 * Bounds the repeats of an import after connection problems, so that a lasting outage ends in an
 * error rather than in endless tries.
 */
const MOST_RETRIES = 3;

/**
 * The order of the keys is the order of the tabs. Conflicts come first, so they are what opens
 * when there are some.
 */
const statusNames: Record<Status, Text> = {
  conflict: text('personLists.conflicts', 'À décider'),
  update: text('personLists.updates', 'Modifiés'),
  unmatched: text('personLists.creates', 'Nouveaux'),
  unchanged: text('personLists.unchanged', 'Inchangés'),
  removed: text('personLists.removed', 'Supprimés ici'),
};

interface Props {
  list: ReviewedList;
  onRules(rules: ListRules): void;
  onDone(result: Result): void;
}

function Review({ list, onRules, onDone }: Props) {
  // Taken from the answer and not from the page's state, so rows and rules belong together even
  // while the next answer is awaited.
  const { rules } = list;
  const { t } = useTranslation();
  // A status without rows gets no tab.
  const statuses = (Object.keys(statusNames) as Status[]).filter((status) =>
    list.rows.some((row) => row.status === status),
  );
  const [chosenTab, setTab] = useState<Status | null>(null);
  // New rules can empty the chosen tab. The first tab with rows is then shown, and the choice is
  // remembered in case its rows come back. With no rows at all this is undefined, and the page
  // says that there is nobody to import.
  const tab = chosenTab && statuses.includes(chosenTab) ? chosenTab : statuses[0];
  // Keyed by the row's index in the list. Rows without an entry follow the proposal for the
  // current rules.
  const [choices, setChoices] = useState<Record<number, ListChoice>>({});
  const [emails, setEmails] = useState<Record<number, string>>({});
  // Only connection problems are tried again; another refusal goes to the handler below without a
  // repeat.
  const write = useAction('import-person-list', {
    // The answer may have got lost, not the import: the same list gives the same result.
    retry: (attempts, error) => attempts < MOST_RETRIES && connectionProblemOf(error) !== null,
    onSuccess: onDone,
    onError: useRefusedWork('person-list'),
  });
  const discard = useAction('discard-person-list');
  // Marking a row back to its proposal removes its entry, so undoing one's marks by hand leaves
  // nothing unsaved.
  const isChanged = Object.keys(choices).length + Object.keys(emails).length > 0;
  const { giveUp } = useUnsaved(isChanged, write.isPending);
  const rowsOf = (status: Status) => list.rows.filter((row) => row.status === status);
  const choiceOf = (row: ListRow) => choiceFor(row, { rules, choices });
  const isTaken = (row: ListRow) => choiceOf(row) !== 'skip';
  // Counts over all tabs, not just the one shown, and disables the import at zero.
  const count = list.rows.filter(isTaken).length;
  /** Keeps only what differs from the proposal, which may still change with the rules. */
  const mark = (rows: readonly ListRow[]) => (marked: ReadonlySet<Key>) =>
    setChoices((before) => {
      // A copy, because the state before must stay unchanged; entries of rows in other tabs are
      // carried over.
      const next = { ...before };
      for (const row of rows) {
        // The old entry goes first, and a new one is set only where the mark and the proposal
        // disagree. A row proposed for import and still marked gets none; unmarked, it gets
        // 'skip'. A row proposed as 'skip' and marked gets 'take'.
        delete next[row.index];
        if (marked.has(row.index) !== (proposalFor(row, rules) !== 'skip'))
          next[row.index] = marked.has(row.index) ? 'take' : 'skip';
      }
      return next;
    });
  const shown = tab ? rowsOf(tab) : [];
  // When the rules create nobody, these people are merely unknown rather than new, and their table
  // offers no marks.
  const nameOf = (status: Status) =>
    status === 'unmatched' && !rules.creates
      ? t('personLists.unknown', 'Inconnus')
      : t(statusNames[status].key, statusNames[status].french);
  // The list is discarded only after giveUp has agreed, and not while the import is running. Marks
  // are offered for updates and, if the rules create patients, for new people; the remaining
  // tables are there to read.
  return (
    <ListPage
      actions={
        <Button
          variant="default"
          disabled={write.isPending}
          loading={discard.isPending}
          onClick={async () => (await giveUp()) && discard.mutate({ id: list.id })}
        >
          {t('personLists.discard', 'Abandonner la liste')}
        </Button>
      }
      toolbar={
        <Tabs value={tab ?? null} onChange={(value) => setTab(value as Status)} flex={1}>
          <Tabs.List>
            {statuses.map((status) => (
              <Tabs.Tab
                key={status}
                value={status}
                rightSection={
                  <Badge color={status === 'conflict' ? 'yellow' : 'gray'}>{rowsOf(status).length}</Badge>
                }
              >
                {nameOf(status)}
              </Tabs.Tab>
            ))}
          </Tabs.List>
        </Tabs>
      }
    >
      {list.kind === 'doctena' ? (
        <ScopeControl rules={rules} onChange={onRules} />
      ) : (
        rules.known !== 'contacts' && <RulesControl rules={rules} onChange={onRules} />
      )}
      <LeftOut of={list} />
      {(write.isPending || write.isError) && <WorkProgress work="person-list" steps={runSteps} />}
      {!tab && <Empty>{t('personLists.nobody', 'Cette liste ne contient personne à importer.')}</Empty>}
      {tab === 'conflict' && (
        <Conflicts
          rows={shown}
          choiceOf={choiceOf}
          mayCreate={rules.creates}
          onChoose={(index, choice) => setChoices({ ...choices, [index]: choice })}
        />
      )}
      {tab && tab !== 'conflict' && (
        <PersonsTable
          key={tab}
          label={nameOf(tab)}
          rows={shown}
          hasChanges={tab === 'update'}
          {...(list.kind === 'doctena' && {
            emails,
            // Typed addresses are kept here by row index, so they outlast a change of tab, which
            // mounts the table anew.
            onEmails: (index: number, typed: string) => setEmails({ ...emails, [index]: typed }),
          })}
          {...((tab === 'update' || (tab === 'unmatched' && rules.creates)) && {
            marked: new Set(shown.filter(isTaken).map(({ index }) => index)),
            onMark: mark(shown),
          })}
        />
      )}
      <MainAction>
        <Button
          disabled={!count}
          loading={write.isPending}
          onClick={() => write.mutate({ id: list.id, seenAt: list.seenAt, rules, choices, emails })}
        >
          {t('personLists.import', 'Importer ({{count}})', { count })}
        </Button>
      </MainAction>
    </ListPage>
  );
}
