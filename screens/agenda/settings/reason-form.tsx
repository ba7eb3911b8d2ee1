import { Input, NumberInput, Switch, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { AppointmentReason, TranslatedText } from '#shared/agenda/reasons.ts';
import { type Language, languages } from '#shared/languages.ts';
import { useAction } from '../../data/operations.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';
import { FormRow } from '../../ui/form-row.tsx';
import { ColourSwatches } from '../fields/colours.tsx';

export function AppointmentReasonFormModal(props: { reason: AppointmentReason | null; onClose(): void }) {
  const { reason, onClose } = props;
  const { t, i18n } = useTranslation();
  const [reasonName, setName] = useState<TranslatedText>(reason?.reasonName ?? {});
  const [minutes, setMinutes] = useState<number | string>(reason?.durationMinutes ?? 30);
  const [color, setColor] = useState(reason?.color ?? null);
  const [isDefault, setDefault] = useState(reason?.isDefault ?? false);
  const add = useAction('add-agenda-reason', {
    done: t('doctorSettings.reasonCreated', 'Motif créé'),
    onSuccess: onClose,
  });
  const update = useAction('update-agenda-reason', {
    done: t('doctorSettings.reasonUpdated', 'Motif mis à jour'),
    onSuccess: onClose,
  });
  // The name is edited in one language, and typing drops the others.
  const language =
    reasonName.fallback ?? languages.find((each) => reasonName[each]?.trim()) ?? (i18n.language as Language);
  const durationMinutes = Number(minutes);
  const isUsable = durationMinutes >= 5 && durationMinutes <= 1440;
  const submit = () => {
    const fields = { reasonName, durationMinutes, color, isDefault };
    if (reason) update.mutate({ id: reason.id, ...fields });
    else add.mutate(fields);
  };
  return (
    <Dialog
      size="32rem"
      title={
        reason
          ? t('doctorSettings.editReason', 'Modifier le motif')
          : t('doctorSettings.addReason', 'Ajouter un motif')
      }
      onClose={onClose}
    >
      <Form
        submit={t('ui.save', 'Enregistrer')}
        isBusy={add.isPending || update.isPending}
        isComplete={isUsable}
        onSubmit={submit}
        onCancel={onClose}
      >
        <FormRow columns="1fr 9rem">
          <TextInput
            data-autofocus
            data-testid="reason-name-offline"
            required
            maxLength={200}
            autoComplete="off"
            label={t('doctorSettings.reasonName', 'Nom du motif')}
            value={reasonName[language] ?? ''}
            onChange={(event) => setName({ [language]: event.currentTarget.value, fallback: language })}
          />
          <NumberInput
            required
            min={5}
            max={1440}
            step={5}
            allowDecimal={false}
            allowNegative={false}
            label={t('doctorSettings.durationMinutes', 'Durée (minutes)')}
            value={minutes}
            onChange={setMinutes}
          />
        </FormRow>
        <Input.Wrapper labelElement="div" label={t('doctorSettings.color', 'Couleur')}>
          <ColourSwatches value={color} onChange={(chosen) => setColor(chosen === color ? null : chosen)} />
        </Input.Wrapper>
        <Switch
          label={t('doctorSettings.isDefault', 'Par défaut')}
          checked={isDefault}
          onChange={(event) => setDefault(event.currentTarget.checked)}
        />
      </Form>
    </Dialog>
  );
}
