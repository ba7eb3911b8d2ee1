/*
 * Asks in a modal which proposed family relations to save, and resolves to the ones left ticked.
 * `askFamily` wraps the modal in a promise, while `FamilyQuestion` holds the ticks and reports
 * them through `onAnswer`. Refusing all and closing the window both resolve to an empty list, so a
 * caller needs no separate case for a cancelled question.
 */
import { Button, Checkbox, Group, Stack, Text } from '@mantine/core';
import { modals } from '@mantine/modals';
import { type FormEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import type { AnswerOf } from '../../data/operations.ts';
import { relationName } from './relation-names.ts';

type Proposal = AnswerOf<'preview-patient-relations'>[0];

/** Asks which of the inferred family relations to save as well. */
export function askFamily(proposals: readonly Proposal[], title: string): Promise<Proposal[]> {
  return new Promise((answer) => {
    const id = modals.open({
      title,
      // Also runs after a real answer, when the modal is closed from code. The promise is settled
      // by then and ignores the empty list.
      onClose: () => answer([]),
      children: (
        <FamilyQuestion
          proposals={proposals}
          onAnswer={(accepted) => {
            // Has to come before the closing, whose `onClose` would otherwise settle the promise
            // with an empty list.
            answer(accepted);
            modals.close(id);
          }}
        />
      ),
    });
  });
}

function FamilyQuestion(props: { proposals: readonly Proposal[]; onAnswer(accepted: Proposal[]): void }) {
  const { t } = useTranslation();
  // Everything starts ticked. The state holds the very objects of the props, because ticking and
  // unticking compare them by identity.
  const [accepted, setAccepted] = useState(props.proposals);
  const submit = (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would reload the page.
    event.preventDefault();
    props.onAnswer([...accepted]);
  };
  // The key joins both ids, as one person can occur in several proposals. The submit button is
  // disabled when nothing is ticked, so an empty answer is given by the other button.
  return (
    <form onSubmit={submit}>
      <Stack>
        <Text>{t('patientRelations.proposals', 'D’après la famille que vous venez d’enregistrer :')}</Text>
        {props.proposals.map((proposal) => (
          <Checkbox
            key={`${proposal.patientId} ${proposal.relatedPatientId}`}
            label={nameOf(proposal.related)}
            description={t('patientRelations.proposal', '{{relation}} de {{patient}}', {
              relation: relationName(t, proposal.relationType),
              patient: nameOf(proposal.patient),
            })}
            checked={accepted.includes(proposal)}
            onChange={(event) =>
              setAccepted(
                event.currentTarget.checked
                  ? [...accepted, proposal]
                  : accepted.filter((other) => other !== proposal),
              )
            }
          />
        ))}
        <Group justify="end">
          <Button variant="default" onClick={() => props.onAnswer([])}>
            {t('patientRelations.acceptNone', 'Aucun de ces liens')}
          </Button>
          <Button type="submit" data-autofocus disabled={accepted.length === 0}>
            {t('patientRelations.accept', 'Ajouter ces liens')}
          </Button>
        </Group>
      </Stack>
    </form>
  );
}

const nameOf = ({ surname, maidenName, name }: Proposal['patient']): string =>
  fullName({ surname, maidenName, name });
