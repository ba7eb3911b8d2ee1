/*
 * Shows a doctor's profile and, on request, a dialog that edits it. The section joins six answers:
 * the profile decides when anything appears, while the other five fill in names and must all be
 * there before editing can start. ProfileForm copies them into its own state when it opens, and
 * saving sends that state in up to five separate requests, one after the other. Catalogue ids are
 * numbers in the data and strings in the select fields, so they are converted on the way in and
 * again on the way out.
 */
import { Button, Group, MultiSelect, Select, Switch, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  catalogueName,
  type DescriptionPart,
  type DoctorProfile,
  descriptionParts,
} from '#shared/agenda/practice.ts';
import type { TranslatedText } from '#shared/agenda/reasons.ts';
import { filledLanguages, hasText } from '#shared/agenda/translated-text.ts';
import { isSame } from '#shared/changes.ts';
import { joined } from '#shared/documents/people.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { type Text as ScreenText, text } from '../../data/text.ts';
import { usePermission } from '../../shell/context.ts';
import { useEdit } from '../../ui/edit/use-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, type QueryState } from '../../ui/pages/states.tsx';
import { describeText } from '../fields/describe-text.ts';
import { TextOrDash, TranslatedTextTabs } from '../fields/translated-text-tabs.tsx';
import { TranslationsField } from '../fields/translations-field.tsx';
import { Labelled } from './practice-info.tsx';

/**
 * Drives both the headings of the read view and the fields of the form; the Record type requires a
 * label for each DescriptionPart.
 */
const parts: Record<DescriptionPart, ScreenText> = {
  Common: text('doctorSettings.descriptionCommon', 'Présentation'),
  Awards: text('doctorSettings.descriptionAwards', 'Distinctions'),
  Education: text('doctorSettings.descriptionEducation', 'Formation'),
  Affiliations: text('doctorSettings.descriptionAffiliations', 'Affiliations'),
};

/** What patients read about the doctor, with the form that changes it. */
export function DoctorProfileSection() {
  const { t } = useTranslation();
  const profile = useAnswer('agenda-doctor', {});
  const specialities = useAnswer('agenda-doctor-specialities', {});
  const spoken = useAnswer('agenda-doctor-languages', {});
  const allSpecialities = useAnswer('agenda-specialities', {});
  const allLanguages = useAnswer('agenda-languages', {});
  const notifications = useAnswer('get-notification-settings', {});
  const [isEditing, setEditing] = useState(false);
  // The answers that the form needs besides the profile. A request whose result ProfileForm reads
  // with a non-null mark belongs in this list.
  const rest: QueryState<unknown>[] = [specialities, spoken, allSpecialities, allLanguages, notifications];
  // The profile is shown as soon as it has loaded, even while the names are missing. The edit
  // button follows the first answer in rest without data, so that one's loading or failure is what
  // appears; once all have data, allLanguages stands in as a loaded answer. The non-null marks on
  // the form's props hold because isEditing is set to true only by that button.
  return (
    <Answered by={profile}>
      {(shown) => (
        <>
          <Text fw={600} size="lg">
            {[shown.title, shown.firstName, shown.lastName].filter(Boolean).join(' ')}
          </Text>
          <Facts
            email={shown.email}
            specialities={namesOf(
              allSpecialities.data,
              specialities.data?.map((each) => each.specialityId),
            )}
            languages={namesOf(
              allLanguages.data,
              spoken.data?.map((each) => each.languageId),
            )}
          />
          {descriptionParts
            .filter((part) => hasText(shown.description[part]))
            .map((part) => (
              <Labelled key={part} label={t(parts[part].key, parts[part].french)}>
                <TranslatedTextTabs texts={shown.description[part]} />
              </Labelled>
            ))}
          <Answered by={rest.find(({ data }) => data === undefined) ?? allLanguages}>
            {() => (
              <Button variant="default" w="fit-content" onClick={() => setEditing(true)}>
                {t('doctorSettings.editProfile', 'Modifier le profil')}
              </Button>
            )}
          </Answered>
          {isEditing && (
            <ProfileForm
              profile={shown}
              specialities={specialities.data!}
              languageIds={spoken.data!.map(({ languageId }) => String(languageId))}
              allSpecialities={toOptions(allSpecialities.data!)}
              allLanguages={toOptions(allLanguages.data!)}
              inviteTemplates={notifications.data!.temp_patient_invite_sms_templates ?? {}}
              onClose={() => setEditing(false)}
            />
          )}
        </>
      )}
    </Answered>
  );
}

type Catalogue = readonly { id: number; name?: unknown }[];

/**
 * The defaults cover answers still on their way: with no ids yet the result is built from no names
 * at all. Names follow the order of ids, not that of the catalogue.
 */
const namesOf = (all: Catalogue = [], ids: readonly number[] = []): string =>
  joined(', ', ...ids.map((id) => catalogueName(all.find((each) => each.id === id)?.name)));

function Facts({
  email,
  specialities,
  languages,
}: Record<'specialities' | 'languages', string> & { email: string | null }) {
  const { t } = useTranslation();
  return (
    <Group gap="xl" align="start">
      <Labelled label={t('doctorSettings.specialities', 'Spécialités')}>
        <TextOrDash text={specialities} />
      </Labelled>
      <Labelled label={t('doctorSettings.languages', 'Langues parlées')}>
        <TextOrDash text={languages} />
      </Labelled>
      <Labelled label={t('doctorSettings.email', 'E-mail')}>
        <TextOrDash text={email} />
      </Labelled>
    </Group>
  );
}

/**
 * Mantine's select fields work with string values, so a numeric id 7 becomes "7" here and goes
 * back through Number when it is saved.
 */
type Options = { value: string; label: string }[];
const toOptions = (rows: Catalogue): Options =>
  rows.map(({ id, name }) => ({ value: String(id), label: catalogueName(name) }));

/** The principal one comes first. */
const describeSpecialities = (
  chosen: readonly { specialityId: number; isPrimary: boolean }[],
  all: Options,
): string =>
  chosen
    .toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
    .map(({ specialityId }) => all.find(({ value }) => value === String(specialityId))?.label)
    .join(', ');

/**
 * Mounted only while the dialog is open, so each opening starts from the loaded values and closing
 * drops whatever wasn't saved.
 */
function ProfileForm(props: {
  profile: DoctorProfile;
  specialities: readonly { specialityId: number; isPrimary: boolean }[];
  languageIds: string[];
  allSpecialities: Options;
  allLanguages: Options;
  inviteTemplates: TranslatedText;
  onClose(): void;
}) {
  const { allSpecialities, allLanguages, onClose } = props;
  const { t } = useTranslation();
  // Keeps the props of the first render. The setter is left out on purpose of the comparison in
  // save: new props that arrive while the form is open don't shift the invite texts it started
  // from.
  const [start] = useState(props);
  const [profile, setProfile] = useState(props.profile);
  // The merge is shallow, so a change to one description part must pass the whole description with
  // the other parts spread in, or they would be lost. The updater form builds on the latest state
  // when several changes come in one go.
  const change = (changes: Partial<DoctorProfile>) => setProfile((before) => ({ ...before, ...changes }));
  const [specialityIds, setSpecialities] = useState(
    props.specialities.map(({ specialityId }) => String(specialityId)),
  );
  // Without a principal speciality this starts as an empty string, and clearing the field makes it
  // null. Both mean none: the select shows null for either, and neither equals the id of a chosen
  // speciality in save.
  const [primary, setPrimary] = useState<string | null>(
    String(props.specialities.find(({ isPrimary }) => isPrimary)?.specialityId ?? ''),
  );
  const [languageIds, setLanguages] = useState(props.languageIds);
  // Maps field names to the labels on screen, for describing a field of the profile. Description
  // parts are keyed by their path, such as "description.Awards".
  const names: Record<string, string> = {
    title: t('doctorSettings.doctorTitle', 'Titre'),
    firstName: t('doctorSettings.firstName', 'Prénom'),
    lastName: t('doctorSettings.lastName', 'Nom'),
    email: t('doctorSettings.email', 'E-mail'),
    ...Object.fromEntries(
      descriptionParts.map((part) => [`description.${part}`, t(parts[part].key, parts[part].french)]),
    ),
  };
  const saveProfile = useAction('update-agenda-doctor', {
    mutationFn: useEdit('update-agenda-doctor', {
      loaded: props.profile,
      describe: (field) => describeText(field, names),
    }),
  });
  // Reduced to the two fields that save sends, so that the loaded value and the new one have the
  // same shape and extra fields can't count as a difference.
  const loadedSpecialities = props.specialities.map(({ specialityId, isPrimary }) => ({
    specialityId,
    isPrimary,
  }));
  const saveSpecialities = useAction('update-agenda-doctor-specialities', {
    mutationFn: useEdit('update-agenda-doctor-specialities', {
      loaded: { specialities: loadedSpecialities },
      // The specialities are described as one field, whichever of them changed, since the list is
      // sent as a whole.
      describe: () => ({
        name: t('doctorSettings.specialities', 'Spécialités'),
        // Shows ids as names, principal first: 3 and 7 with 7 as principal read as the name of 7,
        // then that of 3.
        show: (chosen) => describeSpecialities(chosen as typeof loadedSpecialities, allSpecialities),
      }),
    }),
  });
  const [inviteTemplates, setInviteTemplates] = useState(props.inviteTemplates);
  const saveLanguages = useAction('update-agenda-doctor-languages', {
    mutationFn: useEdit('update-agenda-doctor-languages', {
      loaded: { languageIds: props.languageIds.map(Number) },
      // Two lists of languages always merge.
      describe: () => ({ name: t('doctorSettings.languages', 'Langues parlées') }),
    }),
  });
  const saveNotifications = useAction('save-notification-settings');
  // The request depends on the permission. Without an answer the chat switch isn't drawn, so
  // isOpenToChat stays undefined and save leaves the availability alone.
  const loadedChat = useAnswer('get-chat-availability', {}, { enabled: usePermission('chat.access') }).data;
  // Undefined means that the switch wasn't touched; until then it shows the loaded value.
  const [isOpenToChat, setOpenToChat] = useState<boolean>();
  const saveChat = useAction('set-chat-availability');

  /** A failed step keeps the form open with what was typed. */
  async function save() {
    // The requests run in sequence and each must succeed before the next starts. They aren't one
    // transaction: if the languages are refused, the profile and specialities are already stored,
    // and a second attempt sends those again.
    await saveProfile.mutateAsync(profile);
    // The principal mark is worked out only now: ids "3" and "7" with primary "7" give 3 with
    // isPrimary false and 7 with isPrimary true. With no primary, all are false.
    const specialities = specialityIds.map((id) => ({
      specialityId: Number(id),
      isPrimary: id === primary,
    }));
    await saveSpecialities.mutateAsync({ specialities });
    await saveLanguages.mutateAsync({ languageIds: languageIds.map(Number) });
    // Compared by content with the texts at opening, so typing something and undoing it sends
    // nothing.
    if (!isSame(inviteTemplates, start.inviteTemplates))
      await saveNotifications.mutateAsync({
        // A language that is left out loses its text.
        temp_patient_invite_sms_templates: Object.fromEntries(
          filledLanguages(inviteTemplates).map((language) => [language, inviteTemplates[language]]),
        ),
      });
    // Sent only if the switch was touched and ends on another value than the loaded one; switching
    // on and off again makes no request.
    if (isOpenToChat !== undefined && isOpenToChat !== loadedChat?.doctorChatAvailable)
      await saveChat.mutateAsync({ doctor_chat_available: isOpenToChat });
    // Reached only when no request above has thrown, so the message and the closing stand for the
    // whole save.
    notifySuccess(t('doctorSettings.doctorUpdated', 'Profil mis à jour'));
    onClose();
  }
  // Shared props of the four plain text fields. A null value is shown as an empty string to keep
  // the input controlled; once edited, an emptied field holds an empty string, not null.
  const line = (key: 'title' | 'firstName' | 'lastName' | 'email') => ({
    autoComplete: 'off',
    maxLength: 1000,
    value: profile[key] ?? '',
    // The value is read from the event right away, before change queues its updater, because React
    // clears currentTarget after the handler.
    onChange: (event: { currentTarget: HTMLInputElement }) => change({ [key]: event.currentTarget.value }),
  });
  return (
    <Dialog size="wide" title={t('doctorSettings.editProfile', 'Modifier le profil')} onClose={onClose}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        isChanged={
          isOpenToChat !== undefined || profile !== props.profile || inviteTemplates !== props.inviteTemplates
        }
        onSubmit={save}
        onCancel={onClose}
      >
        <FormRow spans={[2, 4, 6]}>
          <TextInput
            data-autofocus
            required
            label={t('doctorSettings.doctorTitle', 'Titre')}
            {...line('title')}
          />
          <TextInput label={t('doctorSettings.firstName', 'Prénom')} {...line('firstName')} />
          <TextInput label={t('doctorSettings.lastName', 'Nom')} {...line('lastName')} />
        </FormRow>
        <TextInput type="email" label={t('doctorSettings.email', 'E-mail')} {...line('email')} />
        <FormRow>
          <MultiSelect
            searchable
            hidePickedOptions
            label={t('doctorSettings.specialities', 'Spécialités')}
            data={allSpecialities}
            value={specialityIds}
            onChange={(chosen) => {
              // The principal one must be among the chosen. With "3" and "7" chosen and "7"
              // principal, removing "7" also empties the principal field, whose options are
              // limited to the chosen ones.
              setSpecialities(chosen);
              if (primary && !chosen.includes(primary)) setPrimary(null);
            }}
          />
          <Select
            clearable
            label={t('doctorSettings.primarySpeciality', 'Spécialité principale')}
            data={allSpecialities.filter(({ value }) => specialityIds.includes(value))}
            value={primary || null}
            onChange={setPrimary}
          />
        </FormRow>
        <MultiSelect
          searchable
          hidePickedOptions
          label={t('doctorSettings.languages', 'Langues parlées')}
          data={allLanguages}
          value={languageIds}
          onChange={setLanguages}
        />
        <Switch
          label={t(
            'doctorSettings.acceptsOnlyKnownPatients',
            'Seuls les patients déjà connus peuvent réserver',
          )}
          checked={profile.acceptsOnlyKnownPatients}
          onChange={(event) => change({ acceptsOnlyKnownPatients: event.currentTarget.checked })}
        />
        {loadedChat && (
          <Switch
            label={t(
              'chatSettings.available',
              'Les patients peuvent écrire au médecin dans leur application',
            )}
            checked={isOpenToChat ?? loadedChat.doctorChatAvailable}
            onChange={(event) => setOpenToChat(event.currentTarget.checked)}
          />
        )}
        {descriptionParts.map((part) => (
          <TranslationsField
            key={part}
            isList={part !== 'Common'}
            label={t(parts[part].key, parts[part].french)}
            value={profile.description[part] ?? {}}
            onChange={(texts) => change({ description: { ...profile.description, [part]: texts } })}
          />
        ))}
        <TranslationsField
          withoutFallback
          label={t('doctorSettings.inviteTemplates', 'SMS d’invitation')}
          description={t(
            'doctorSettings.inviteTemplatesDescription',
            'Il invite dans l’application un patient qui a rendez-vous et ne l’utilise pas encore.',
          )}
          value={inviteTemplates}
          onChange={setInviteTemplates}
        />
      </Form>
    </Dialog>
  );
}
