/*
 * Edits a practice in a dialog, working on a local copy until the user saves. Every field reports
 * its changes through one merging function, and submitting sends the complete set of fields
 * together with the practice's id. The values as loaded are handed to the edit helper along with a
 * way to name and show each field, so that a change made by somebody else in the meantime can be
 * presented. The address, the map position and the texts all live in the same copy, so the map
 * follows the address being typed.
 */
import { Input, TextInput } from '@mantine/core';
import { lazy, type ReactNode, Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { AccessibilityKey, AgendaPractice, PracticeWorkingHours } from '#shared/agenda/practice.ts';
import { useAction } from '../../data/operations.ts';
import { AddressFields } from '../../patients/form/address-fields.tsx';
import { useEdit } from '../../ui/edit/use-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Loading } from '../../ui/pages/states.tsx';
import { describeText } from '../fields/describe-text.ts';
import { TranslationsField } from '../fields/translations-field.tsx';
import { PracticeAccessibilityField, PracticeAccessibilityIcons } from './accessibility.tsx';
import { PracticeWorkingHoursEditor, PracticeWorkingHoursTable } from './opening-hours.tsx';

/**
 * `lazy` expects a module with a default export, so the named export is wrapped in one. The map
 * code is loaded when the picker is first rendered, which is why it must stand inside a
 * `Suspense`.
 */
export const PracticeLocationPicker = lazy(async () => ({
  default: (await import('./location-map.tsx')).PracticeLocationPicker,
}));

/** What patients see of a practice. Its name can be changed only on the practice's own page. */
export function PracticeForm(props: { practice: AgendaPractice; withName?: boolean; onClose(): void }) {
  const { withName, onClose } = props;
  const { t } = useTranslation();
  // The copy is taken when the dialog mounts; the practice in the props is never modified.
  const [practice, setPractice] = useState(props.practice);
  // Merges into the latest state rather than the one of this render, so two changes in one event,
  // such as an address part and a position, don't undo each other.
  const change = (changes: Partial<AgendaPractice>) => setPractice((before) => ({ ...before, ...changes }));
  // The id is taken out because it travels as `practiceId` and is not an editable field. Both the
  // loaded values here and the submitted ones below pass through `sent`, so null hours become
  // undefined on both sides and untouched ones don't look like a change.
  const { id: practiceId, ...loaded } = props.practice;
  // `useDescription` is a hook, so it has to be called here on every render and not inside a
  // callback. The dialog closes only after a successful save; a failed one leaves it open with
  // what was typed.
  const save = useAction('update-agenda-practice', {
    mutationFn: useEdit('update-agenda-practice', { loaded: sent(loaded), describe: useDescription() }),
    done: t('doctorSettings.practiceUpdated', 'Cabinet mis à jour'),
    onSuccess: onClose,
  });
  // Here the underscore name only discards the id, as `practiceId` is already at hand.
  const { id: _, ...fields } = practice;
  // Returns the promise of the save, so the form can follow its outcome.
  const submit = () => save.mutateAsync({ practiceId, ...sent(fields) });
  // The props shared by the two plain text fields. A null value is shown as an empty string,
  // because React would treat an input with a null value as uncontrolled.
  const line = (key: 'phoneNumber' | 'website') => ({
    autoComplete: 'off',
    maxLength: 1000,
    value: practice[key] ?? '',
    // The value is read before `change` queues its update; inside the updater, `currentTarget`
    // could already be null.
    onChange: (event: { currentTarget: HTMLInputElement }) => change({ [key]: event.currentTarget.value }),
  });
  // The address fields call the street `address`, while the practice calls it `street`, so it is
  // renamed in both directions. On the way back it is copied only when it was reported: a change
  // of just the city leaves the street alone, whereas an empty string still clears it.
  const { postalCode, city, street, houseNumber, country } = practice;
  // `isChanged` compares references: `change` makes a new object, so the first edit counts, even
  // if the text is later typed back. The spans add up to 12 in both layouts, 5 + 4 + 3 with the
  // name and 5 + 7 without. The first field takes the focus, which is the phone when the name is
  // left out.
  return (
    <Dialog size="wide" title={t('doctorSettings.editPractice', 'Modifier le cabinet')} onClose={onClose}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        isChanged={practice !== props.practice}
        onSubmit={submit}
        onCancel={onClose}
      >
        <FormRow spans={withName ? [5, 4, 3] : [5, 7]}>
          {withName && (
            <TextInput
              data-autofocus
              required
              maxLength={1000}
              autoComplete="off"
              label={t('doctorSettings.name', 'Nom')}
              value={practice.practiceName}
              onChange={(event) => change({ practiceName: event.currentTarget.value })}
            />
          )}
          <TextInput
            data-autofocus={!withName || undefined}
            label={t('doctorSettings.phone', 'Téléphone')}
            {...line('phoneNumber')}
          />
          <TextInput
            label={t('doctorSettings.website', 'Site web')}
            placeholder="https://"
            {...line('website')}
          />
        </FormRow>
        <AddressFields
          value={{
            postalCode: postalCode ?? '',
            city: city ?? '',
            address: street ?? '',
            houseNumber: houseNumber ?? '',
            country: country ?? '',
          }}
          onChange={({ address, ...others }) =>
            change({ ...others, ...(address !== undefined && { street: address }) })
          }
        />
        <Input.Wrapper
          labelElement="div"
          label={t('practiceSettings.location', 'Emplacement')}
          description={t(
            'practiceSettings.locationHelp',
            'L’adresse place le repère. Cliquez sur la carte ou faites-le glisser pour le corriger.',
          )}
        >
          <Suspense fallback={<Loading height={300} />}>
            <PracticeLocationPicker position={practice} address={practice} onChange={change} />
          </Suspense>
        </Input.Wrapper>
        <TranslationsField
          label={t('practiceSettings.addressDetails', 'Accès')}
          value={practice.addressDetails}
          onChange={(addressDetails) => change({ addressDetails })}
        />
        <TranslationsField
          label={t('doctorSettings.description', 'Description')}
          value={practice.description}
          onChange={(description) => change({ description })}
        />
        <Input.Wrapper labelElement="div" label={t('practiceSettings.accessibility', 'Accessibilité')}>
          <PracticeAccessibilityField
            value={practice.accessibility}
            onChange={(accessibility) => change({ accessibility })}
          />
        </Input.Wrapper>
        <Input.Wrapper labelElement="div" label={t('practiceSettings.workingHours', 'Heures d’ouverture')}>
          <PracticeWorkingHoursEditor
            hours={practice.workingHours}
            onChange={(hours) => change({ workingHours: hours })}
          />
        </Input.Wrapper>
      </Form>
    </Dialog>
  );
}

/** Hours that can't be read are only written once somebody has typed new ones. */
const sent = <Fields extends { workingHours: PracticeWorkingHours | null }>(fields: Fields) => ({
  ...fields,
  workingHours: fields.workingHours ?? undefined,
});

/** Names and shows what somebody else changed at the same time. */
function useDescription() {
  const { t } = useTranslation();
  const address = t('doctorSettings.address', 'Adresse');
  // All five address parts share one label, and so do latitude and longitude, because the user
  // sees each group as a single thing. A field added to the form needs an entry here to get its
  // label.
  const names: Record<string, string> = {
    ...{ street: address, houseNumber: address, postalCode: address, city: address, country: address },
    practiceName: t('doctorSettings.name', 'Nom'),
    phoneNumber: t('doctorSettings.phone', 'Téléphone'),
    website: t('doctorSettings.website', 'Site web'),
    addressDetails: t('practiceSettings.addressDetails', 'Accès'),
    description: t('doctorSettings.description', 'Description'),
    latitude: t('practiceSettings.location', 'Emplacement'),
    longitude: t('practiceSettings.location', 'Emplacement'),
    accessibility: t('practiceSettings.accessibility', 'Accessibilité'),
    workingHours: t('practiceSettings.workingHours', 'Heures d’ouverture'),
  };
  // Only fields whose raw value would not read well as text need an entry.
  const shows: Record<string, (value: unknown) => ReactNode> = {
    latitude: String,
    longitude: String,
    // The casts here and below are not checked at run time; they hold as long as each key matches
    // the field of the same name in `AgendaPractice`.
    accessibility: (keys) => <PracticeAccessibilityIcons keys={keys as AccessibilityKey[]} />,
    workingHours: (hours) => <PracticeWorkingHoursTable hours={hours as PracticeWorkingHours} />,
  };
  // Spreading undefined adds nothing, so `city` gets only what `describeText` returns, while
  // `latitude` also gets its `show`. It comes last and therefore wins over a `show` from
  // `describeText`.
  return (field: string) => ({ ...describeText(field, names), ...(shows[field] && { show: shows[field] }) });
}
