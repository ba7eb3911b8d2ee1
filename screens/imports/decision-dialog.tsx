/*
 * Opens the question about one person again, outside the review's own list of questions. The
 * possible lookalikes are fetched first and joined to the person, since Question expects them
 * there. For somebody who comes in as a new patient, a field for the matricule is added, and both
 * it and the button beside it send the same answer.
 */
import { Button, Group, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../data/operations.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered } from '../ui/pages/states.tsx';
import type { ShownPerson } from './names.ts';
import { Question } from './questions.tsx';

/** Changes what becomes of somebody about whom the review had no question: his number, or who he is. */
export function DecisionDialog({ person, onClose }: { person: ShownPerson; onClose(): void }) {
  const lookalikes = useAnswer('list-import-lookalikes', { id: person.id });
  return (
    <Dialog size="form" title={person.name} isChanged={false} onClose={onClose} closeOnClickOutside>
      <Answered by={lookalikes}>
        {(candidates) => (
          <Question person={{ ...person, candidates }}>
            {person.choice === 'new' && <NumberField person={person} />}
          </Question>
        )}
      </Answered>
    </Dialog>
  );
}

function NumberField({ person }: { person: ShownPerson }) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState('');
  const answer = useAction('answer-import-person', {
    done: t('imports.numberKept', 'Matricule noté'),
  });
  // Blanks may be typed or pasted anywhere: "1234 5678 90123" becomes the 13 digits that are sent.
  const digits = typed.replace(/\s/g, '');
  // Checks only that there are exactly 13 digits, not whether they form a valid number. The error
  // stays away while the field is empty, as the number is optional.
  const isWhole = /^\d{13}$/.test(digits);
  // Enter does not pass through the button and its disabled state, so an incomplete number is
  // stopped here as well. The answer is a choice in text form, "number:" followed by the digits
  // without blanks.
  const save = () => isWhole && answer.mutate({ id: person.id, choice: `number:${digits}` });
  return (
    <Group align="start" mt="md">
      <TextInput
        flex={1}
        label={t('imports.typedNumber', 'Son matricule, si vous le connaissez')}
        placeholder="1234567890123"
        inputMode="numeric"
        value={typed}
        error={
          digits && !isWhole ? t('dataGestomedImportPage.invalidMatricule', '13 chiffres attendus') : null
        }
        onChange={(event) => setTyped(event.currentTarget.value)}
        onKeyDown={(event) => event.key === 'Enter' && save()}
      />
      <Button mt="xl" variant="default" disabled={!isWhole} loading={answer.isPending} onClick={save}>
        {t('imports.useNumber', 'Utiliser')}
      </Button>
    </Group>
  );
}
