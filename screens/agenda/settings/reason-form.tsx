/*
 * Creates or edits an appointment reason in a dialog, with a full set of fields for an online
 * agenda and a short one for an offline agenda. The fields are copied into local state when the
 * dialog opens, and changes are merged into that copy. The duration is kept apart as raw input and
 * joined with the rest on submit. Saving passes on the reason as it was at the start, the edited
 * fields and a request key, and the dialog closes once that has succeeded.
 */
import { Input, NumberInput, SimpleGrid, Switch, TextInput, Tooltip } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { AppointmentReason } from '#shared/agenda/reasons.ts';
import { hasText } from '#shared/agenda/translated-text.ts';
import { type Language, languages } from '#shared/languages.ts';
import { RequestKey } from '../../data/request-key.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { ColourSwatches } from '../fields/colours.tsx';
import { TranslationsField } from '../fields/translations-field.tsx';
import { fieldsOfReason, type ReasonFields, type ReasonStore } from './reason-store.ts';

/** An offline agenda has only a name in one language, a duration, a colour and the default mark. */
export function AppointmentReasonFormModal(props: {
  /**
   * Null creates a new reason.
   */
  reason: AppointmentReason | null;
  /**
   * Passed in by the list, so the dialog doesn't need to know where a reason is stored.
   */
  save: ReasonStore['save'];
  isOnline: boolean;
  onClose(): void;
}) {
  const { reason, save, isOnline, onClose } = props;
  const { t, i18n } = useTranslation();
  // Made once per opening and kept across renders, so submitting again after a failure sends the
  // same key. The function form avoids building a new key on every render.
  const [key] = useState(() => new RequestKey());
  // Holds the reason as it was at opening, even if the props change later, so what is saved as
  // `begun` matches what the fields were filled from.
  const [begun] = useState(reason);
  const [fields, setFields] = useState(() => fieldsOfReason(begun));
  // `NumberInput` can report a string, for instance an empty one while the user is retyping.
  // Holding the raw value lets the field be emptied; `fields.durationMinutes` keeps its first
  // value until submit overrides it.
  const [minutes, setMinutes] = useState<number | string>(fields.durationMinutes);
  // Builds on the latest state, so changes made in quick succession all survive.
  const change = (changes: Partial<ReasonFields>) => setFields((before) => ({ ...before, ...changes }));
  // The offline language is the stored fallback, else the first language with a non-blank name,
  // else that of the interface. Typing stores the fallback too, so the choice stays fixed from
  // then on, even when the name is emptied halfway through an edit.
  const { reasonName, attachmentRequirements } = fields;
  // Offline, the name is edited in one language, and typing drops the others.
  const language =
    reasonName.fallback ?? languages.find((each) => reasonName[each]?.trim()) ?? (i18n.language as Language);
  // An empty field becomes 0 and unreadable text NaN; both fail the range test below.
  const durationMinutes = Number(minutes);
  // The duration must be from 5 to 1440 minutes, the latter being a whole day. Online, the name
  // needs text in at least one language; offline, its single input is marked as required instead.
  const isUsable = durationMinutes >= 5 && durationMinutes <= 1440 && (!isOnline || hasText(reasonName));
  // An attachment can be demanded only if some text says which. When the last text is removed, the
  // same change also turns `isAttachmentRequired` off; otherwise the switch would be disabled
  // while still on, and the user couldn't undo it.
  const canRequireAttachment = hasText(attachmentRequirements);

  // Built once and placed in whichever of the two layouts is shown, so the limits are the same in
  // both. They must agree with `isUsable`. The step is for the arrows only: a typed 7 is accepted
  // as well.
  const duration = (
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
  );
  // Shared in the same way: beside two other switches online, alone at the end offline.
  const isDefault = (
    <Switch
      label={t('doctorSettings.isDefault', 'Par défaut')}
      checked={fields.isDefault}
      onChange={(event) => change({ isDefault: event.currentTarget.checked })}
    />
  );
  // `onClose` runs only when the save resolves, so after a failure the dialog keeps what was
  // typed. An emptied cancellation field is stored as null, meaning no limit, while 0 remains 0.
  // Choosing the colour that is already set clears it.
  return (
    <Dialog
      size="form"
      title={
        reason
          ? t('doctorSettings.editReason', 'Modifier le motif')
          : t('doctorSettings.addReason', 'Ajouter un motif')
      }
      onClose={onClose}
    >
      <Form
        submit={t('ui.save', 'Enregistrer')}
        isComplete={isUsable}
        onSubmit={() =>
          save.mutateAsync({ begun, fields: { ...fields, durationMinutes }, key }).then(onClose)
        }
        onCancel={onClose}
      >
        {isOnline ? (
          <>
            <TranslationsField
              autoFocus
              minRows={1}
              label={t('doctorSettings.reasonName', 'Nom du motif')}
              value={reasonName}
              onChange={(texts) => change({ reasonName: texts })}
            />
            <FormRow>
              {duration}
              <NumberInput
                min={0}
                allowDecimal={false}
                allowNegative={false}
                label={t('doctorSettings.cancellationHoursBefore', 'Heures avant annulation autorisée')}
                placeholder={t('doctorSettings.noLimit', 'Sans limite')}
                value={fields.cancellationHoursBefore ?? ''}
                onChange={(hours) => change({ cancellationHoursBefore: hours === '' ? null : Number(hours) })}
              />
            </FormRow>
          </>
        ) : (
          <FormRow spans={[9, 3]}>
            <TextInput
              data-autofocus
              data-testid="reason-name-offline"
              required
              maxLength={200}
              autoComplete="off"
              label={t('doctorSettings.reasonName', 'Nom du motif')}
              value={reasonName[language] ?? ''}
              onChange={(event) =>
                change({ reasonName: { [language]: event.currentTarget.value, fallback: language } })
              }
            />
            {duration}
          </FormRow>
        )}
        <Input.Wrapper labelElement="div" label={t('doctorSettings.color', 'Couleur')}>
          <ColourSwatches
            value={fields.color}
            onChange={(chosen) => change({ color: chosen === fields.color ? null : chosen })}
          />
        </Input.Wrapper>
        {isOnline ? (
          <>
            <SimpleGrid cols={3}>
              {isDefault}
              <Switch
                label={t('doctorSettings.isPrivate', 'Privé')}
                checked={fields.isPrivate}
                onChange={(event) => change({ isPrivate: event.currentTarget.checked })}
              />
              <Switch
                label={t('doctorSettings.isAutoApprove', 'Approbation automatique')}
                checked={fields.isAutoApprove}
                onChange={(event) => change({ isAutoApprove: event.currentTarget.checked })}
              />
            </SimpleGrid>
            <TranslationsField
              label={t('doctorSettings.patientMessage', 'Message au patient')}
              value={fields.descriptionMessage}
              onChange={(texts) => change({ descriptionMessage: texts })}
            />
            <TranslationsField
              label={t('doctorSettings.attachmentRequirements', 'Ce que le patient doit joindre')}
              value={attachmentRequirements}
              onChange={(texts) =>
                change({
                  attachmentRequirements: texts,
                  ...(!hasText(texts) && { isAttachmentRequired: false }),
                })
              }
            />
            <Tooltip
              disabled={canRequireAttachment}
              label={t(
                'doctorSettings.attachmentNeedsText',
                'Ajoutez d’abord les exigences de pièce jointe dans au moins une langue',
              )}
            >
              <Switch
                w="fit-content"
                disabled={!canRequireAttachment}
                label={t('doctorSettings.isAttachmentRequired', 'Pièce jointe requise')}
                checked={fields.isAttachmentRequired}
                onChange={(event) => change({ isAttachmentRequired: event.currentTarget.checked })}
              />
            </Tooltip>
          </>
        ) : (
          isDefault
        )}
      </Form>
    </Dialog>
  );
}
