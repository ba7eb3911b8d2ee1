import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';
import { CardFields } from './card-fields.tsx';
import { type CardValues, emptyCard } from './card-values.ts';

interface Props {
  start: Partial<CardValues>;
  onEntered(card: CardValues): void;
  onClose(): void;
}

/** The card of a relative who has none yet. It is written when the patient's form is saved. */
export function NewRelative({ start, onEntered, onClose }: Props) {
  const { t } = useTranslation();
  const [first] = useState(() => withCapitals({ ...emptyCard, ...start }));
  const [values, setValues] = useState(first);
  return (
    <Dialog onClose={onClose} size="wide" title={t('patientRelations.newRelative', 'Nouveau proche')}>
      <Form
        submit={t('addOrUpdatePatient.apply', 'Reprendre dans la fiche')}
        onSubmit={() => onEntered(values)}
        onCancel={onClose}
      >
        <CardFields
          values={values}
          onChange={(change) => setValues((before) => withCapitals({ ...before, ...change }))}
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
