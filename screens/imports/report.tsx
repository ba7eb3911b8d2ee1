/*
 * Shows the report of one import run and offers to take the run back, wholly or for a period, or
 * to make it final. `ImportReport` loads the report, `Found` lays it out with one section per
 * doctor, and `OfOneDoctor` sorts what happened into counts, failures, people left out and notes.
 * Once a run is undone, the counts and the lists of names give way to what has stayed behind.
 * `UndoButtons` asks before it undoes a whole run or makes it final, while a period is chosen in a
 * dialog of its own.
 */
import { Alert, Button, Group, List, Spoiler, Text } from '@mantine/core';
import { IconCircleCheck } from '@tabler/icons-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Navigate, useNavigate, useSearchParams } from 'react-router';
import { printedDay, printedMoment } from '#shared/dates.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { Refusal } from '../data/bridge.ts';
import { formatNumber } from '../data/numbers.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { refusalText } from '../data/refusals.ts';
import { colon } from '../data/text.ts';
import { useDoctorName, useInstallation } from '../shell/context.ts';
import { Form } from '../ui/forms/form.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { MainAction } from '../ui/pages/main-action.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { CountsTable } from './counts-table.tsx';
import { DoctorsTable } from './doctors-table.tsx';
import { HiddenVaccinations } from './hidden-vaccinations.tsx';
import { LeftOutNotice } from './left-out-notice.tsx';
import { categoryNames, noteNames, shownNewNumber, useSourceName } from './names.ts';
import { isReversed, type Period, PeriodFields } from './period-fields.tsx';
import { RunState } from './runs-section.tsx';
import { useUndo } from './use-undo.ts';

type Report = AnswerOf<'get-import-report'>;
type OfDoctor = Report['doctors'][0];

/** What a run has written and what not, and the way back. */
export function ImportReport({ id }: { id: string }) {
  // A report that is not found leads back to the page without its query. The entry in the history
  // is replaced, so the Back button doesn't return to a report that is gone. Other errors go on to
  // `Answered`.
  const report = useAnswer('get-import-report', { id });
  // Whoever takes back a whole practice's import also removes its doctors, and the report with them.
  if (report.error instanceof Refusal && report.error.code === 'not_found')
    return <Navigate to={{ search: '' }} replace />;
  return <Answered by={report}>{(found) => <Found report={found} />}</Answered>;
}

function Found({ report: { run, doctors } }: { report: Report }) {
  const { t } = useTranslation();
  const sourceName = useSourceName();
  const installation = useInstallation();
  const [, setQuery] = useSearchParams();
  const navigate = useNavigate();
  const nameOf = useDoctorName();
  // The table that compares doctors is worth showing only for two or more; with one, his own
  // section says it all.
  const isPractice = doctors.length > 1;
  // With a doctor in use, clearing the query closes the report and stays on the page. Without one,
  // the way leads to the start page. The label of the button below makes the same distinction, so
  // change both together.
  const close = () => (installation.doctor ? setQuery({}) : void navigate('/'));
  return (
    <>
      <Section wide title={sourceName(run.source)}>
        <Group gap="sm">
          {run.state === 'done' && <IconCircleCheck size={20} color="var(--mantine-color-green-6)" />}
          <Text>{printedMoment(run.startedAt)}</Text>
          <RunState state={run.state} />
        </Group>
        <UndoButtons run={run} doctors={doctors} />
      </Section>
      {isPractice && run.state !== 'undone' && (
        <Section wide title={t('imports.imported', 'Importé')}>
          <DoctorsTable doctors={doctors} nameOf={nameOf} />
        </Section>
      )}
      {doctors.map((each) => (
        <Section key={each.doctor} title={nameOf(each.doctor)}>
          <OfOneDoctor of={each} isUndone={run.state === 'undone'} />
        </Section>
      ))}
      <MainAction>
        <Button onClick={close}>
          {installation.doctor ? t('imports.finish', 'Terminer') : t('imports.openVuzo', 'Ouvrir Vuzo')}
        </Button>
      </MainAction>
    </>
  );
}

function UndoButtons({ run, doctors }: Report) {
  const { t } = useTranslation();
  const undo = useUndo();
  const keep = useAction('keep-import', { done: t('imports.kept', 'L’import est définitif.') });
  // Adds up what was written after the import, over all doctors and all kinds. One doctor with 3
  // and 1 and another with no `writtenSince` give 4. It is used in the question for a run that
  // replaced data, because there these entries are lost.
  const lost = doctors.reduce(
    (sum, { writtenSince }) => sum + Object.values(writtenSince ?? {}).reduce((all, count) => all + count, 0),
    0,
  );
  // Comes after the hooks, which must run in each render. A run still going, or one that can't be
  // undone, gets none of the three buttons.
  if (!run.canUndo || run.state === 'running') return null;
  async function askToUndo() {
    // What undoing means depends on the mode. After a replacing import the old data come back, and
    // the message says how many later entries are lost, or that there are none. After an adding
    // import only what it added is removed, and what somebody has changed since stays.
    const question = {
      title: t('imports.undoTitle', 'Annuler cet import ?'),
      message:
        run.mode === 'replace'
          ? lost
            ? t(
                'imports.undoReplaced',
                'Les données d’avant l’import reviennent. Ce qui a été noté depuis est perdu : {{count}} éléments.',
                { count: lost },
              )
            : t(
                'imports.undoUntouched',
                'Les données d’avant l’import reviennent. Personne n’a rien noté depuis.',
              )
          : t(
              'imports.undoAdded',
              'Ce que l’import a ajouté est retiré. Ce que quelqu’un a modifié ou complété depuis reste, et le rapport le nomme.',
            ),
      yes: t('imports.undo', 'Annuler l’import'),
      no: t('imports.notUndo', 'Garder l’import'),
    };
    if (await confirm(question)) undo.mutate({ id: run.id });
  }
  async function askToKeep() {
    const question = {
      title: t('imports.keepTitle', 'Rendre cet import définitif ?'),
      message: t('imports.keepHint', 'Il ne pourra plus être annulé. Cela libère de la place sur le disque.'),
      yes: t('imports.makeFinal', 'Rendre définitif'),
    };
    // Nothing is sent unless the user says yes, since the import can't be undone afterwards.
    if (await confirm(question)) keep.mutate({ id: run.id });
  }
  // Undoing the whole run is offered whenever it can be undone, but a period or making it final
  // needs a run that is done. The period and the whole share one action, so both buttons show as
  // loading during either.
  return (
    <Group>
      <Button variant="default" loading={undo.isPending} onClick={askToUndo}>
        {t('imports.undo', 'Annuler l’import')}
      </Button>
      {run.state === 'done' && (
        <UndoOfPeriod
          isBusy={undo.isPending}
          onSubmit={(period) => undo.mutateAsync({ id: run.id, period })}
        />
      )}
      {run.state === 'done' && (
        <Button variant="subtle" loading={keep.isPending} onClick={askToKeep}>
          {t('imports.makeFinal', 'Rendre définitif')}
        </Button>
      )}
    </Group>
  );
}

/** Takes back what is dated in a period, for example to import it again with other choices. */
function UndoOfPeriod({
  isBusy,
  onSubmit,
}: {
  isBusy: boolean;
  /**
   * Must return the promise of the undo, because the dialog waits for it before it closes.
   */
  onSubmit(period: { from: string; until: string }): Promise<unknown>;
}) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Both ends start empty. The fields pass on only what has changed, and the updater merges it
  // into the latest period, so setting one end keeps the other.
  const [period, setPeriod] = useState<Period>({ from: null, until: null });
  const title = t('imports.undoPeriod', 'Annuler une période');
  return (
    <>
      <Button variant="subtle" loading={isBusy} onClick={() => setOpen(true)}>
        {title}
      </Button>
      {isOpen && (
        <Dialog title={title} onClose={() => setOpen(false)}>
          <Form
            guard={false}
            submit={title}
            isComplete={!isReversed(period)}
            onSubmit={async () => {
              // `isComplete` looks at the order of the two days, and `isRequired` on the fields
              // asks for both; the `!` rely on that. If the undo fails, the next line isn't
              // reached and the dialog stays open with the chosen days.
              await onSubmit({ from: period.from!, until: period.until! });
              setOpen(false);
            }}
          >
            <Text>
              {t(
                'imports.undoPeriodHint',
                'Les éléments importés de ces dates sont retirés. Un nouvel import les ramène.',
              )}
            </Text>
            <PeriodFields
              isRequired
              period={period}
              onChange={(changes) => setPeriod((before) => ({ ...before, ...changes }))}
            />
          </Form>
        </Dialog>
      )}
    </>
  );
}

function OfOneDoctor({ of, isUndone }: { of: OfDoctor; isUndone: boolean }) {
  const { t } = useTranslation();
  const installation = useInstallation();
  const { doctor, counts, known, people, missing, renumbered, notes } = of;
  // Needs all four to be missing. A run that found 40 known records and nothing else is not empty:
  // it still gets the table, with those 40 in the last row.
  const isEmpty = !people.new && !people.added && !known && !Object.keys(counts).length;
  // Splits `missing` in two: errors go into the red list, and the rest, in `left`, into a yellow
  // one.
  const failed = missing.filter(({ hasFailed }) => hasFailed);
  // Those whom the user left out himself come last: they may be thousands.
  const isWanted = ({ because }: OfDoctor['missing'][0]) => because === 'skipped';
  // False counts as 0 and true as 1, so `skipped` goes to the end and the order is otherwise kept:
  // skipped, A, skipped, B becomes A, B, skipped, skipped. `Names` cuts long lists, so these are
  // also the first to fall away. The filter has made a new array, so sorting leaves the loaded
  // report as it is.
  const left = missing
    .filter(({ hasFailed }) => !hasFailed)
    .sort((one, other) => Number(isWanted(one)) - Number(isWanted(other)));
  // A reason may be a note or the code of a refusal. Notes are looked up first, then refusals, and
  // a code known to neither is shown as it is, so that no name stands without a reason.
  const label = (because: string) => {
    const name = noteNames[because];
    return name ? t(name.key, name.french) : (refusalText(because) ?? because);
  };
  // The patients in `counts` are set to 0 because the first two rows count them, split into new
  // and completed. Hidden vaccinations are offered only if some were imported and this is the
  // doctor in use. After an undo the three lists of names get empty arrays, and the notes appear
  // under another title, as what has stayed.
  return (
    <>
      {isUndone ? (
        notes.length === 0 && <Text>{t('imports.allUndone', 'Tout a été retiré.')}</Text>
      ) : isEmpty ? (
        <Text>{t('imports.nothingNew', 'Rien de nouveau : tout était déjà là.')}</Text>
      ) : (
        <CountsTable
          counts={{ ...counts, patients: 0 }}
          first={[
            [t('imports.groups.new', 'Nouveaux patients'), people.new],
            [t('imports.completed', 'Patients complétés'), people.added],
          ]}
          last={[[t('imports.known', 'Éléments déjà importés avant'), known]]}
        />
      )}
      {!isUndone && !!counts.vaccinations && doctor === installation.doctor && <HiddenVaccinations />}
      <Names
        colour="red"
        title={t('imports.failedPeople', 'Pas importés à cause d’une erreur')}
        items={(isUndone ? [] : failed).map(({ name, because }) => `${name}${colon()} ${label(because)}`)}
      />
      <Names
        colour="yellow"
        title={t('imports.leftPeople', 'Laissés de côté')}
        items={(isUndone ? [] : left).map(({ name, because }) => `${name}${colon()} ${label(because)}`)}
      />
      <Names
        colour="yellow"
        title={t('imports.groups.renumbered', 'Nouveau numéro : le leur est celui d’une autre personne')}
        items={(isUndone ? [] : renumbered).map(
          ({ name, from, to }) => `${name}${colon()} ${shownMatricule(from)} → ${shownNewNumber(to, t)}`,
        )}
      />
      <LeftOutNotice
        title={isUndone ? t('imports.stayed', 'Ce qui est resté') : t('imports.goodToKnow', 'Bon à savoir')}
        records={notes.map(({ name, because, what, category, day }) => ({
          name,
          because,
          what: [
            category && t(categoryNames[category].key, categoryNames[category].french),
            printedDay(day),
            what,
          ]
            .filter(Boolean)
            .join(' '),
        }))}
        reasonOf={label}
      />
    </>
  );
}

function Names({ colour, title, items }: { colour: string; title: ReactNode; items: readonly string[] }) {
  const { t } = useTranslation();
  // An empty list draws nothing, so callers can pass one without checking it first.
  if (!items.length) return null;
  // The title counts all items while at most 1000 are drawn, to keep the page quick: with 2500
  // names it says 2500 and the list ends after the first 1000. The index is part of the key
  // because two people can give the same line.
  return (
    <Alert color={colour} title={`${title} (${formatNumber(items.length)})`}>
      <Spoiler
        maxHeight={140}
        showLabel={t('imports.showAll', 'Tout afficher')}
        hideLabel={t('imports.showLess', 'Réduire')}
      >
        <List>
          {items.slice(0, 1000).map((item, index) => (
            <List.Item key={`${index} ${item}`}>{item}</List.Item>
          ))}
        </List>
      </Spoiler>
    </Alert>
  );
}
