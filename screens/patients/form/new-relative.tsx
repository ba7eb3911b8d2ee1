import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useRequest } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { CardFields } from './card-fields.tsx';
import { type CardValues, emptyCard } from './card-values.ts';
import { NumberInUse } from './number-in-use.tsx';
import type { Holders } from './save-card.ts';

interface Props {
  start: Partial<CardValues>;
  /** The patient's own form, which may hold a number that no card has yet. */
  patient: CardValues;
  /** `isHolder` if the user says that a colleague's card, which he may not read, is this relative's. */
  onEntered(card: CardValues, isHolder?: boolean): void;
  /** He has a card already. */
  onChosen(patientId: number): void;
  onClose(): void;
}

/** The card of a relative who has none yet. It is written when the patient's form is saved. */
export function NewRelative({ start, patient, onEntered, onChosen, onClose }: Props) {
  const { t } = useTranslation();
  const request = useRequest();
  const [first] = useState(() => withCapitals({ ...emptyCard, ...start }));
  const [values, setValues] = useState(first);
  const [inUse, setInUse] = useState<Holders | null>(null);
  const enter = async () => {
    const { matricule, surname, maidenName, name } = values;
    // A newborn is often entered under the number of his mother.
    const isPatients = matricule !== '' && matricule === patient.matricule;
    const holders = isPatients
      ? [{ patientId: 0, surname: patient.surname, name: patient.name }]
      : matricule
        ? await request('get-number-holders', { matricule, surname, maidenName, name })
        : [];
    const others = holders.filter(({ isSame }: Holders[0]) => !isSame);
    setInUse(others.length > 0 ? others : null);
    if (others.length > 0) return false;
    onEntered(values);
  };
  return (
    <Dialog onClose={onClose} size="wide" title={t('patientRelations.newRelative', 'Nouveau proche')}>
      <Form
        submit={t('addOrUpdatePatient.apply', 'Reprendre dans la fiche')}
        onSubmit={() => enter()}
        onCancel={onClose}
      >
        <CardFields
          values={values}
          onChange={(change) => {
            setValues((before) => withCapitals({ ...before, ...change }));
            setInUse(null);
          }}
          underNumber={
            inUse && (
              <NumberInUse
                holders={inUse}
                isNumbered
                onChosen={values.matricule === patient.matricule ? undefined : onChosen}
                onUnreadable={() => onEntered(values, true)}
              />
            )
          }
        />
      </Form>
    </Dialog>
  );
}

const withCapitals = (card: CardValues): CardValues => ({
  ...card,
  surname: card.surname.toUpperCase(),
  maidenName: card.maidenName.toUpperCase(),
});
