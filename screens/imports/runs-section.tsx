/*
 * Lists the imports made so far and offers the ways out of one that stopped midway. The rows and
 * the finished actions share one way of moving on: they put a run's id into the query of the
 * address. The run record decides the rest: its state picks the badge, and canContinue tells a
 * cut-off import from a cut-off undo.
 */
import { Anchor, Badge, Button, Group, Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { printedMoment } from '#shared/dates.ts';
import { type AnswerOf, useAction } from '../data/operations.ts';
import { useDoctorName } from '../shell/context.ts';
import { Section } from '../ui/pages/section.tsx';
import { WorkProgress } from '../ui/pages/work-progress.tsx';
import { runStates, useSourceName } from './names.ts';
import { useUndo } from './use-undo.ts';

/**
 * One entry of the operation's answer. Because the type is derived, a field that is renamed there
 * shows up as a type error in these components.
 */
export type Run = AnswerOf<'list-import-runs'>[0];

/** All imports of this computer. Each can be looked at again, and most be undone. */
export function RunsSection({ runs }: { runs: readonly Run[] }) {
  const { t } = useTranslation();
  const sourceName = useSourceName();
  const nameOf = useDoctorName();
  // Only the setter is needed here. Calling it with { run: id } replaces the whole query and
  // doesn't merge into it.
  const [, setQuery] = useSearchParams();
  return (
    <Section wide title={t('imports.runs', 'Imports faits ici')}>
      <Table>
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{t('imports.startedAt', 'Date')}</Table.Th>
            <Table.Th>{t('imports.program', 'Programme')}</Table.Th>
            <Table.Th>{t('imports.for', 'Pour')}</Table.Th>
            <Table.Th>{t('imports.state', 'État')}</Table.Th>
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {runs.map((run) => (
            <Table.Tr key={run.id}>
              <Table.Td>
                <Anchor component="button" type="button" onClick={() => setQuery({ run: run.id })}>
                  {printedMoment(run.startedAt)}
                </Anchor>
              </Table.Td>
              <Table.Td>{sourceName(run.source)}</Table.Td>
              <Table.Td>{run.doctors.map(nameOf).join(', ')}</Table.Td>
              <Table.Td>
                <RunState state={run.state} />
              </Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
    </Section>
  );
}

/**
 * Takes the state alone, so the badge can be shown where no whole run is at hand.
 */
export function RunState({ state }: Pick<Run, 'state'>) {
  const { t } = useTranslation();
  // Each state has a translation key and a French text, which serves as the default when the key
  // has no translation.
  const name = runStates[state];
  // The table is indexed on the spot: 'undone' gives 'gray'. It needs a colour for each state of
  // the type, or strict type checking refuses the lookup.
  const colour = { running: 'blue', interrupted: 'red', done: 'green', undone: 'gray' }[state];
  return <Badge color={colour}>{t(name.key, name.french)}</Badge>;
}

/** A run or an undo that was cut off, by a power cut or a full disk. */
export function InterruptedRun({ run }: { run: Run }) {
  const { t } = useTranslation();
  const [, setQuery] = useSearchParams();
  // The id to show comes from the action's answer here. The undo below goes back to the id of the
  // run at hand, since its callback gets no arguments, and that callback isn't called when the
  // undo needs a restart.
  const resume = useAction('continue-import', { onSuccess: (id) => setQuery({ run: id }) });
  // The report names what stays.
  const undo = useUndo(() => setQuery({ run: run.id }));
  // With canContinue both ways are open, to go on or to undo. Without it the undo itself was cut
  // off, so the text changes and only the undo button is left.
  return (
    <Section title={t('imports.interrupted', 'Import interrompu')}>
      <Text>
        {run.canContinue
          ? t(
              'imports.interruptedHint',
              'L’import du {{when}} s’est arrêté avant la fin. Continuez-le, ou annulez-le : les dossiers commencés sont entiers.',
              { when: printedMoment(run.startedAt) },
            )
          : t('imports.undoInterrupted', 'L’annulation de l’import du {{when}} s’est arrêtée avant la fin.', {
              when: printedMoment(run.startedAt),
            })}
      </Text>
      {/* Why, unless Vuzo was closed since. */}
      <WorkProgress work="import-run" />
      <Group>
        {run.canContinue && (
          <Button loading={resume.isPending} onClick={() => resume.mutate({ id: run.id })}>
            {t('imports.resume', 'Continuer l’import')}
          </Button>
        )}
        <Button variant="default" loading={undo.isPending} onClick={() => undo.mutate({ id: run.id })}>
          {t('imports.undo', 'Annuler l’import')}
        </Button>
      </Group>
    </Section>
  );
}
