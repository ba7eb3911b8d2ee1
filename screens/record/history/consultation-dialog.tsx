/*
 * Edits the texts, the day and the time of a stored consultation. What was stored is parsed once
 * and is also the first state of the form, so the form counts as changed as soon as `values` is
 * another object. `submit` puts the moment together again and sends it with the texts. The dialog
 * closes after a save that changed something, and otherwise stays open with an alert.
 */
import { Alert, Input, Textarea } from '@mantine/core';
import { TimePicker } from '@mantine/dates';
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedLocalMoment } from '#shared/dates.ts';
import {
  type Consultation,
  type ConsultationDataType,
  parseConsultationData,
} from '#shared/records/consultations.ts';
import { measures } from '#shared/records/measures.ts';
import { useAction } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { useEdit } from '../../ui/edit/use-edit.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { measuresLine } from '../../ui/measures-line.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Icd10Combobox } from '../consultation/icd10-combobox.tsx';
import { MeasuresField } from '../consultation/measures-field.tsx';
import { useIsDietitian } from '../layout/record-layout.ts';
import { hasField } from '../page/item-types.ts';
import { useOwnHistory } from '../store/history.ts';
import { useBmiFormula } from '../store/record.ts';

/** Corrects a past consultation. Texts of unknown types aren't shown, and are saved unchanged. */
export function ConsultationDialog({
  consultation,
  onClose,
}: {
  consultation: Consultation;
  onClose(): void;
}) {
  const { t } = useTranslation();
  // Parsed on the first render alone, so typed values keep a fixed starting point. A `created_at`
  // of `2024-03-05 14:30:45` gives the day `2024-03-05` and the time `14:30`. Without a moment,
  // the day is null and the time empty.
  const [stored] = useState(() => ({
    texts: parseConsultationData(consultation.data),
    day: consultation.created_at?.slice(0, 10) ?? null,
    time: consultation.created_at?.slice(11, 16) ?? '',
  }));
  const [values, setValues] = useState(stored);
  // A type that `hasField` refuses still appears if this consultation has a text for it, so that
  // the text can be corrected. The filter makes a new array, so sorting leaves the one from the
  // history alone. Types without a position sort as 0.
  const types = (useOwnHistory(consultation.patient_id).data?.consultationDataTypes ?? [])
    .filter((type) => hasField(type) || stored.texts[type.id])
    .sort((a, b) => (a.position ?? 0) - (b.position ?? 0));
  const bmiFormula = useBmiFormula();
  // Gives the name of a changed field and, where plain text won't do, a way to print its value.
  // Texts are addressed by type id, such as `data.12`. A type that isn't among `types` gets an
  // empty name.
  const describe = (field: string) => {
    if (field === 'createdAt')
      return {
        name: t('historyColumn.date', 'Date'),
        show: (moment: unknown) => printedLocalMoment(moment as string | null),
      };
    const type = types.find(({ id }) => field === `data.${id}`);
    return {
      name: type?.name ?? '',
      show: type?.is_health_parameters
        ? (text: unknown) => measuresLine(String(text ?? ''), { t, bmiFormula })
        : undefined,
    };
  };
  const loaded = { data: stored.texts, createdAt: consultation.created_at };
  const save = useAction('update-consultation-data', {
    mutationFn: useEdit('update-consultation-data', { loaded, describe }),
    // The alert in the form shows the failure from `save.error`.
    onError: () => {},
    onSuccess: ({ changes }) => {
      // No change means that the consultation has been deleted meanwhile. The dialog then stays
      // open, as the alert has to say so.
      if (changes) onClose();
    },
  });
  const submit = async () => {
    const { texts, day, time } = values;
    // An untouched moment goes back as it was stored, since the fields hold no seconds: rebuilding
    // `14:30:45` would turn it into `14:30:00`. Once the day or the time differs, the seconds
    // become 00, and an empty time becomes midnight.
    const isMoved = day !== stored.day || time !== stored.time;
    const { changes } = await save.mutateAsync({
      id: consultation.id,
      data: texts,
      createdAt: isMoved ? `${day} ${time || '00:00'}:00` : consultation.created_at,
    });
    // Not reached when the save fails, because `mutateAsync` rejects then.
    return changes > 0;
  };
  return (
    <Dialog
      title={t('historyColumn.editConsultation', 'Modifier la consultation')}
      size="wide"
      onClose={onClose}
    >
      <Form
        submit={t('historyColumn.save', 'Enregistrer')}
        isComplete={Object.values(values.texts).some((text) => text.trim())}
        isChanged={values !== stored}
        onSubmit={submit}
        onCancel={onClose}
      >
        <FormRow>
          <DateField
            required
            means="last"
            label={t('historyColumn.date', 'Date')}
            value={values.day}
            onChange={(day) => setValues({ ...values, day })}
            onUnread={() => setValues({ ...values, day: null })}
          />
          <TimePicker
            format="24h"
            hoursInputLabel={t('historyColumn.hours', 'Heures')}
            minutesInputLabel={t('historyColumn.minutes', 'Minutes')}
            label={t('historyColumn.time', 'Heure')}
            value={values.time}
            onChange={(time) => setValues({ ...values, time })}
          />
        </FormRow>
        {types.map((type, index) => (
          <TypeField
            key={type.id}
            type={type}
            isFirst={index === 0}
            text={values.texts[type.id] ?? ''}
            onChange={(text) => setValues({ ...values, texts: { ...values.texts, [type.id]: text } })}
          />
        ))}
        {(save.error || save.data?.changes === 0) && (
          <Alert
            color="red"
            title={t('historyColumn.editSaveError', 'Les modifications n’ont pas été enregistrées.')}
          >
            {save.error
              ? errorText(save.error)
              : t('historyColumn.deletedMeanwhile', 'Cette consultation a été supprimée entre-temps.')}
          </Alert>
        )}
      </Form>
    </Dialog>
  );
}

const withoutWaist = measures.filter(({ key }) => key !== 'waist').map(({ layoutKey }) => layoutKey);
/**
 * Here the texts are saved by the submit button, so leaving a field has nothing to do.
 */
const nothing = () => {};

function TypeField(props: {
  type: ConsultationDataType;
  isFirst: boolean;
  text: string;
  onChange(text: string): void;
}) {
  const { type, isFirst, text, onChange } = props;
  // Shared by the wrapper and the ICD-10 combobox, so that the label belongs to its input.
  const id = useId();
  const bmiFormula = useBmiFormula();
  // Dietitians get no list of keys, the others get the measures without the waist.
  const measurementKeys = useIsDietitian() ? undefined : withoutWaist;
  // Plain types end here, and they alone use `isFirst` for the focus. Below, ICD-10 wins if a type
  // has both flags.
  if (!type.is_health_parameters && !type.is_icd10) {
    return (
      <Textarea
        autosize
        minRows={3}
        data-autofocus={isFirst || undefined}
        label={type.name}
        value={text}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
    );
  }
  return (
    <Input.Wrapper id={id} label={type.name}>
      {type.is_icd10 ? (
        <Icd10Combobox id={id} value={text} onChange={onChange} onBlur={nothing} />
      ) : (
        <MeasuresField {...{ text, measurementKeys, bmiFormula, onChange }} onBlur={nothing} />
      )}
    </Input.Wrapper>
  );
}
