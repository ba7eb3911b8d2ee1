/*
 * Shows the patients of one channel in tabs, with the filters above and the table below. The
 * audience arrives already sorted into one list per view; this code picks the view, narrows its
 * list by the typed words and passes the result to the table. The chosen tab and the typed text
 * live here, while skipped patients, the restriction to some patients and the "app" mark belong to
 * the parent and change through mark and setOnly. The bulk buttons act on the narrowed list, not
 * on the whole tab.
 */
import { Button, Switch, Tabs } from '@mantine/core';
import { useDeferredValue, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InviteAudience, InviteIndex, InviteMarks } from '#shared/invitations/audience.ts';
import type { Channel } from '#shared/invitations/campaigns.ts';
import type { InvitePatient } from '#shared/invitations/people.ts';
import { foldName } from '#shared/patients/names.ts';
import { shownCount } from '../../data/numbers.ts';
import { type View, views } from './invite-texts.ts';
import { InvitePatientFilters, type PatientFilters } from './patient-filters.tsx';
import { InvitePatientTable } from './patient-table.tsx';
import classes from './waves.module.css';

export interface PatientListProps {
  channel: Channel;
  audience: InviteAudience;
  index: InviteIndex;
  marks: InviteMarks;
  /**
   * Takes only the marks that change; the calls here pass either skipped or app.
   */
  mark(changes: Partial<InviteMarks>): void;
  /** The campaigns that wait for their review. */
  inReview: ReadonlySet<number>;
  /** Who receives the next wave. */
  wave: ReadonlySet<string>;
  isPractice: boolean;
  isBusy: boolean;
  /** Returns whether the contact was saved. */
  onSave(patient: InvitePatient, value: string): Promise<boolean>;
}

interface Props extends PatientListProps, PatientFilters {
  /** A list that couldn't be read isn't offered: it would look empty. */
  known: Record<'invited' | 'app', boolean>;
  /**
   * The ids to which the invitations are restricted, or null for no restriction. It doesn't narrow
   * the table here; it only brings up the button that lifts it.
   */
  only: ReadonlySet<string> | null;
  setOnly(only: ReadonlySet<string> | null): void;
}

/** The patients of a channel, by what can be done for them. */
export function InvitePatientList(props: Props) {
  const { channel, audience, marks, mark, only, setOnly, isBusy, known } = props;
  const { t } = useTranslation();
  // Null leaves the choice of tab to the default below; onOtherList sets it back to that.
  const [chosen, setChosen] = useState<View | null>(null);
  const [typed, setTyped] = useState('');
  // The deferred value lets the field keep up with typing while a long list is filtered. Runs of
  // spaces shrink to one, and a text of spaces alone becomes empty, which means no search. Being a
  // string, it also compares by value in the memo below.
  const words = foldName(useDeferredValue(typed)).split(' ').filter(Boolean).join(' ');

  const { lists } = audience;
  // A tab with patients is offered in any case. An empty one depends on its kind: fix and skipped
  // disappear, receive stays, and invited and app follow known.
  const isOffered = (view: View) =>
    lists[view].length > 0 || { fix: false, receive: true, skipped: false, ...known }[view];
  // A chosen tab can lose its last patient, for instance when the last contact is corrected. The
  // view then falls back to fix if anything is left there, otherwise to receive.
  const view = chosen && isOffered(chosen) ? chosen : lists.fix.length ? 'fix' : 'receive';
  const all = lists[view];
  // Each word must occur somewhere in the patient's search text, in whatever order, so two words
  // narrow the list further than one.
  const shown = useMemo(
    () => (words ? all.filter(({ search }) => words.split(' ').every((word) => search.includes(word))) : all),
    [all, words],
  );
  const counted = (count: number) => ({ count, n: shownCount(count) });
  // Works on a copy, so that the set in marks isn't changed in place. With 1 and 2 skipped,
  // skipping 2 and 3 gives 1, 2 and 3; taking 2 back then leaves 1 and 3. Ids outside the given
  // patients keep their state.
  const skip = (patients: readonly InvitePatient[], isSkipped: boolean) => {
    const skipped = new Set(marks.skipped);
    for (const { id } of patients) skipped[isSkipped ? 'add' : 'delete'](id);
    mark({ skipped });
  };
  // In the other two views, and when the search finds nobody, there is nothing to set aside in
  // bulk.
  const canSkip = (view === 'fix' || view === 'receive' || view === 'skipped') && shown.length > 0;
  return (
    <section className={classes.patients}>
      <InvitePatientFilters {...props} typed={typed} onTyped={setTyped} onOtherList={() => setChosen(null)} />
      <Tabs value={view} onChange={(value) => setChosen(value as View)}>
        <Tabs.List>
          {(Object.keys(views) as View[]).filter(isOffered).map((each) => (
            <Tabs.Tab key={each} value={each}>
              {t(views[each].key, views[each].french)} <b>{shownCount(lists[each].length)}</b>
            </Tabs.Tab>
          ))}
        </Tabs.List>
      </Tabs>
      <div className={classes.actions}>
        {canSkip && (
          <Button
            size="compact-sm"
            variant="default"
            disabled={isBusy}
            onClick={() => skip(shown, view !== 'skipped')}
          >
            {view === 'skipped'
              ? t('inviteWave.addBackAll', 'Tous les reprendre')
              : t('inviteWave.skipAll', 'Tous les mettre de côté')}
          </Button>
        )}
        {only && (
          <Button size="compact-sm" variant="light" onClick={() => setOnly(null)}>
            {t('inviteWave.only', {
              ...counted(only.size),
              defaultValue_one: 'Seulement {{n}} patient',
              defaultValue_other: 'Seulement {{n}} patients',
            })}
            {' ×'}
          </Button>
        )}
        {words && shown.length > 0 && (
          <Button
            size="compact-sm"
            variant="default"
            onClick={() => {
              // Keeps the ids found at this moment. Clearing the search text afterwards therefore
              // widens the table again but not the restriction.
              setOnly(new Set(shown.map(({ id }) => id)));
              setTyped('');
            }}
          >
            {t('inviteWave.onlySend', {
              ...counted(shown.length),
              defaultValue_one: 'N’inviter que ce patient',
              defaultValue_other: 'N’inviter que ces {{n}} patients',
            })}
          </Button>
        )}
        {view === 'app' && (
          <Switch
            label={t('inviteWave.inviteApp', 'Les inviter quand même')}
            checked={marks.app}
            onChange={(event) => mark({ app: event.currentTarget.checked })}
          />
        )}
      </div>
      <InvitePatientTable
        {...props}
        view={view}
        rows={shown}
        list={`${channel} ${view} ${words}`}
        onSkip={skip}
      />
    </section>
  );
}
