/*
 * Lists the people an import could not place and sends each choice to the server as soon as it is
 * clicked. `Questions` loads them in growing steps and can answer all open ones at once, while
 * `Question` draws one person with the candidates, and `Who` writes a name so that both sides can
 * be compared. Counts come from the review and people from their own query. From a question the
 * records of the person or of a candidate open in a dialog, chosen by where that somebody is
 * stored.
 */
import { Anchor, Button, Group, Paper, Radio, Stack, Text } from '@mantine/core';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { useAction, useAnswer, WindowDoctor } from '../data/operations.ts';
import { Answered } from '../ui/pages/states.tsx';
import { focusQuestion } from './focus-question.ts';
import type { Review, ShownPerson } from './names.ts';
import { PatientRecordsDialog, PersonRecordsDialog } from './records-dialogs.tsx';

/**
 * Both the first number of questions and what each click adds. `isNext` is worked out from it too,
 * so the two must stay the same number.
 */
const STEP = 20;

/** The people of whom only somebody who knows them can tell who they are here. */
export function Questions({ review }: { review: Review }) {
  const { t } = useTranslation();
  const [most, setMost] = useState(STEP);
  // `most` is part of the query, so each step is a new answer. The previous one stays as
  // placeholder meanwhile; without it the questions on screen would vanish and mount again while
  // the longer list loads.
  const people = useAnswer(
    'list-import-people',
    { group: 'questions', q: '', most },
    { placeholderData: (before) => before },
  );
  const answerAll = useAction('answer-open-import-questions');
  // `questions` counts all who need a decision and `open` those still without one, so the heading
  // can say that all is decided while the questions stay on screen to be changed.
  const { questions, open } = review.people;
  // With 45 questions the list asks for 20, then 40, then 60, and the button to show more goes
  // away at 60 because 45 is no longer above it. Place 20, and later 40, is the first of an added
  // step and gets `isNext`. The two buttons for all need at least two open questions, and they
  // share one action, so both show as loading whichever was clicked.
  return (
    <Stack role="group" aria-label={t('imports.questions', 'À décider')}>
      <div>
        <Text fw={600}>
          {open
            ? t('imports.openQuestions', 'À décider : {{open}} sur {{count}}', { open, count: questions })
            : t('imports.allDecided', 'Tout est décidé')}
        </Text>
        <Text c="dimmed">
          {t(
            'imports.questionsHint',
            'Ces personnes ressemblent à quelqu’un d’autre. Celles pour qui vous ne décidez rien ne sont pas importées ; un nouvel import peut les ajouter.',
          )}
        </Text>
      </div>
      <Answered by={people}>
        {(found) =>
          found.map((person, place) => (
            <Question key={person.id} person={person} isNext={place > 0 && place % STEP === 0} />
          ))
        }
      </Answered>
      <Group>
        {questions > most && (
          <Button variant="default" onClick={() => setMost(most + STEP)}>
            {t('imports.showMore', 'Afficher les suivantes')}
          </Button>
        )}
        {open > 1 && (
          <>
            <Button
              variant="default"
              loading={answerAll.isPending}
              onClick={() => answerAll.mutate({ review: review.id, choice: 'new' })}
            >
              {t('imports.allNew', 'Créer un patient pour chacune')}
            </Button>
            <Button
              variant="default"
              loading={answerAll.isPending}
              onClick={() => answerAll.mutate({ review: review.id, choice: 'leave' })}
            >
              {t('imports.allLeave', 'Les laisser toutes de côté')}
            </Button>
          </>
        )}
      </Group>
    </Stack>
  );
}

interface QuestionProps {
  person: ShownPerson;
  /** The first of those that were added below. */
  isNext?: boolean;
  children?: ReactNode;
}

/** Asks who somebody is. `children` stand under the choices. */
export function Question({ person, isNext = false, children }: QuestionProps) {
  // There is no button to save: a click on a radio is the answer. The parent passes the person as
  // the query has it, and the only state kept here is which records are open.
  const { t } = useTranslation();
  const answer = useAction('answer-import-person');
  // Whose records are open, or null for none. `isHere` tells a patient's id from the id of
  // somebody in the export, and the dialog is picked by it, so the two must be set together.
  const [records, setRecords] = useState<{ id: number; isHere: boolean; name: string } | null>(null);
  // While an answer is on its way the clicked choice is shown, so the radio moves at once.
  // Afterwards the stored choice counts again, which also takes the radio back if the answer was
  // refused.
  const choice = answer.isPending ? answer.variables.choice : person.choice;
  const isSame = t('imports.isSame', 'C’est la même personne que');
  // The start of a candidate's choice tells where he is from. One that starts with `card:` is
  // described as being in this export too and opens what the export has. One that starts with
  // `patient:` opens the records kept here, inside `WindowDoctor` with the doctor of the person
  // asked about. A removed patient can't be chosen and has no link to his records.
  return (
    <Paper withBorder p="md" ref={isNext ? focusQuestion : undefined}>
      <Radio.Group
        label={<Who {...person} />}
        value={choice ?? ''}
        onChange={(value) => answer.mutate({ id: person.id, choice: value })}
      >
        {person.address && <Text c="dimmed">{person.address}</Text>}
        <Anchor
          component="button"
          type="button"
          size="sm"
          onClick={() => setRecords({ id: person.id, isHere: false, name: person.name })}
        >
          {t(
            'imports.counts',
            'Éléments : {{records}}, documents : {{documents}}, factures : {{invoices}}',
            person.counts,
          )}
        </Anchor>
        <Stack gap="sm" mt="sm">
          {person.candidates.map((candidate) => (
            <Group key={candidate.choice} gap="sm" wrap="nowrap" align="start" justify="space-between">
              <Radio
                value={candidate.choice}
                disabled={candidate.isRemoved}
                label={
                  <>
                    {isSame} <Who {...candidate} />
                  </>
                }
                description={
                  candidate.isRemoved
                    ? t('imports.isRemoved', 'Parmi les patients supprimés : restaurez d’abord sa fiche.')
                    : candidate.choice.startsWith('card:')
                      ? t('imports.inExport', 'Dans cet export aussi')
                      : t('imports.inVuzo', 'Dans Vuzo')
                }
              />
              {!candidate.isRemoved && (
                <Anchor
                  component="button"
                  type="button"
                  flex="none"
                  onClick={() =>
                    setRecords({
                      id: candidate.id,
                      isHere: candidate.choice.startsWith('patient:'),
                      name: candidate.name,
                    })
                  }
                >
                  {t('imports.showFile', 'Voir son dossier')}
                </Anchor>
              )}
            </Group>
          ))}
          <Radio value="new" label={t('imports.asNew', 'C’est quelqu’un d’autre : créer un patient')} />
          <Radio value="leave" label={t('imports.leave', 'Ne pas importer')} />
        </Stack>
      </Radio.Group>
      {children}
      {records &&
        (records.isHere ? (
          <WindowDoctor value={person.doctor}>
            <PatientRecordsDialog {...records} onClose={() => setRecords(null)} />
          </WindowDoctor>
        ) : (
          <PersonRecordsDialog {...records} onClose={() => setRecords(null)} />
        ))}
    </Paper>
  );
}

function Who({ name, birthDate, matricule }: Pick<ShownPerson, 'name' | 'birthDate' | 'matricule'>) {
  const { t } = useTranslation();
  const number = shownMatricule(matricule);
  const born = birthDate ? printedDay(birthDate) : t('imports.noBirthDate', 'date de naissance inconnue');
  // The number is left out when it is missing or reads the same as the birth date, so that the
  // same text doesn't stand there twice.
  return (
    <>
      <b>{name}</b>{' '}
      <Text span c="dimmed">
        {number && number !== born ? `${born} · ${number}` : born}
      </Text>
    </>
  );
}
