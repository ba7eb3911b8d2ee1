/*
 * Edits the list of people close to a patient and offers patients and contacts to add to it. The
 * parent owns the list: a choice from the search, or a contact typed in, becomes a Newcomer,
 * passes through withRelative and goes back to the parent as a new array. People who are not
 * stored yet travel in the list under a random key and get an id when the form is saved. The
 * contact form takes the place of the search until it is added, cancelled or given up for a full
 * card.
 */
import { ActionIcon, Button, Group, Input, NativeSelect, Stack, Text, TextInput } from '@mantine/core';
import { IconX } from '@tabler/icons-react';
import { type KeyboardEvent, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { isEmail } from '#shared/email.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { isRelationType, type RelationType, relationTypes } from '#shared/patients/relations.ts';
import { notifyError } from '../../data/notifications.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { type FoundPatient, type NamedCard, usePatientSearch, useResolvePatient } from '../search/find.ts';
import { NotAllAnswered } from '../search/not-all-answered.tsx';
import { numberOf, PatientLine } from '../search/patient-line.tsx';
import type { CardValues } from './card-values.ts';
import { relationName } from './relation-names.ts';

/** A relative as the form has him: a patient's card, or a contact who has none. */
export interface Relative {
  relatedPatientId: number | null;
  /**
   * The functions that build newcomers set at most one of the two ids. With both null, the person
   * is in `unsaved`.
   */
  relatedContactId: number | null;
  /** Empty until the user has said what he is to the patient. */
  relationType: RelationType | '';
  name: string;
  /** His number or birth date, or a contact's address. */
  detail: string;
  /** Somebody who was typed into the form. He has no id until the form is saved. */
  unsaved?: { key: string } & ({ card: CardValues; isHolder?: boolean } | { contact: Omit<Contact, 'id'> });
}

/**
 * Fits a stored relation to the form. A contact id decides what stands beside the name: the
 * address for a contact, or else what numberOf makes of the card, whose fields are renamed for it
 * and whose noMatricule becomes 1 or 0. The cast lets a type from an old database through, so
 * relationType may hold a value that RelationType doesn't list.
 */
export const relativeOf = (relation: AnswerOf<'get-patient-relations'>[0]): Relative => ({
  relatedPatientId: relation.relatedPatientId,
  relatedContactId: relation.relatedContactId,
  relationType: relation.relationType as RelationType,
  name: fullName(relation),
  detail: relation.relatedContactId
    ? (relation.email ?? '')
    : numberOf({
        matricule: relation.matricule ?? '',
        no_matricule: relation.noMatricule ? 1 : 0,
        birth_date: relation.birthDate,
      }),
});

/**
 * Lacks the relation type, because neither a search nor a typed card tells it. withRelative sets
 * it to empty.
 */
type Newcomer = Omit<Relative, 'relationType'>;

/**
 * The id comes apart from the card: `choose` gets it from `resolve` before it calls this.
 */
export const relativeOfCard = (relatedPatientId: number, card: NamedCard): Newcomer => ({
  relatedPatientId,
  relatedContactId: null,
  name: fullName(card),
  detail: numberOf(card),
});

/** `isHolder` if he is whom the colleagues have under his number. */
export const relativeOfValues = (card: CardValues, isHolder?: boolean): Newcomer => ({
  relatedPatientId: null,
  relatedContactId: null,
  name: fullName(card),
  detail: formatMatricule(card.matricule) || printedDay(card.birthDate),
  unsaved: { key: crypto.randomUUID(), card, isHolder },
});

/**
 * Two contacts typed with the same name and address stay two rows, since each gets its own random
 * key.
 */
const relativeOfNewContact = (contact: Omit<Contact, 'id'>): Newcomer => ({
  relatedPatientId: null,
  relatedContactId: null,
  name: contact.name,
  detail: contact.email,
  unsaved: { key: crypto.randomUUID(), contact },
});

const relativeOfContact = ({ id, name, email }: Contact): Newcomer => ({
  relatedPatientId: null,
  relatedContactId: id,
  name,
  detail: email,
});

/** A card or contact that was just made or brought here may turn out to be the patient's own, or in the list. */
export function withRelative(
  relatives: readonly Relative[],
  newcomer: Newcomer,
  patientId?: number,
): Relative[] {
  // While the patient himself is new, patientId is undefined, and the strict comparison keeps a
  // newcomer whose relatedPatientId is null from passing for him. With patientId 12, a newcomer
  // with relatedPatientId 12 is left out.
  const isKnown =
    newcomer.relatedPatientId === patientId ||
    relatives.some((relative) => keyOf(relative) === keyOf(newcomer));
  // Returns a copy in both cases, so the parent's list isn't changed in place. The empty type
  // gives the new row's select the focus and, once isChecked is set, its error.
  return isKnown ? [...relatives] : [...relatives, { ...newcomer, relationType: '' }];
}

/**
 * Identifies a row for the duplicate check and as its React key: patient 12 gives `12 null`,
 * contact 12 gives `null 12`. Unsaved people have neither id and would all read `null null`, so
 * their random key comes first.
 */
const keyOf = ({ relatedPatientId, relatedContactId, unsaved }: Newcomer): string =>
  unsaved?.key ?? `${relatedPatientId} ${relatedContactId}`;

interface Props {
  value: readonly Relative[];
  onChange(relatives: Relative[]): void;
  /** The patient himself, who is no relative of his own. */
  patientId: number | undefined;
  /** Shows the validation errors. */
  isChecked: boolean;
  /**
   * Asks the parent for a full card instead of a contact, with the name typed so far.
   */
  onCreate(typed: string): void;
}

/** Family and others close to a patient, found among the patients and contacts or entered anew. */
export function RelativesField({ value, onChange, patientId, isChecked, onCreate }: Props) {
  const { t } = useTranslation();
  // The name that the contact form starts with. Null shows the search instead.
  const [newContact, setNewContact] = useState<string | null>(null);
  // Set after a cancelled contact form, so that the search takes the focus when it returns. After
  // an added contact it stays off, because the select of the new row wants the focus.
  const [isBack, setBack] = useState(false);
  const resolve = useResolvePatient();

  /** The patient himself, and those who stand in the list. */
  const excluded = [{ relatedPatientId: patientId ?? null, relatedContactId: null }, ...value];
  const add = (newcomer: Newcomer) => onChange(withRelative(value, newcomer, patientId));
  // A found patient must be resolved to an id before he can be a relative, whereas a contact
  // already has one. If that fails, the error is shown and the list stays as it was.
  const choose = async (choice: Choice | null) => {
    if (!choice) return;
    try {
      add('card' in choice ? relativeOfCard(await resolve(choice), choice.card) : relativeOfContact(choice));
    } catch (error) {
      notifyError(error);
    }
  };
  return (
    <Input.Wrapper labelElement="div" label={t('patientRelations.sectionTitle', 'Famille et proches')}>
      <Stack gap="sm">
        {value.map((relative, index) => (
          <Group key={keyOf(relative)} gap="md" align="start" wrap="nowrap">
            <NativeSelect
              w="10rem"
              aria-label={t('patientRelations.type', 'Lien de {{name}} avec le patient', {
                name: relative.name,
              })}
              autoFocus={relative.relationType === ''}
              error={
                isChecked && relative.relationType === '' && t('patientRelations.typeMissing', 'Quel lien ?')
              }
              value={relative.relationType}
              onChange={(event) => {
                // The data below puts a value that is no RelationType first among the options.
                // Without that, the select couldn't show a row whose type is still empty or comes
                // from an old database.
                const relationType = event.currentTarget.value as RelationType;
                onChange(value.with(index, { ...relative, relationType }));
              }}
              data={[
                ...(isRelationType(relative.relationType) ? [] : [relative.relationType]),
                ...relationTypes,
              ].map((type) => ({ value: type, label: relationName(t, type) || '…' }))}
            />
            <Text truncate flex={1} lh="2rem">
              {relative.name}{' '}
              <Text span c="dimmed">
                {relative.detail}
              </Text>
            </Text>
            <ActionIcon
              aria-label={t('patientRelations.remove', 'Retirer {{name}}', { name: relative.name })}
              onClick={() => onChange(value.toSpliced(index, 1))}
            >
              <IconX size={16} />
            </ActionIcon>
          </Group>
        ))}
        {newContact === null ? (
          <SearchSelect<Choice>
            aria-label={t('patientRelations.add', 'Ajouter un proche')}
            placeholder={t('patientRelations.add', 'Ajouter un proche')}
            autoFocus={isBack}
            keepsText
            value={null}
            onChange={choose}
            useFound={(typed) => useChoices(typed, excluded)}
            keyOf={(choice) => ('card' in choice ? choice.key : `contact ${choice.id}`)}
            nameOf={() => ''}
            show={(choice) =>
              'card' in choice ? <PatientLine {...choice} /> : joined(' · ', choice.name, choice.email)
            }
            onCreate={setNewContact}
          />
        ) : (
          <NewContact
            name={newContact}
            onAdd={(contact) => {
              setNewContact(null);
              setBack(!contact);
              // Null means that the user left the form with Escape, so nothing is added.
              if (contact) add(relativeOfNewContact(contact));
            }}
            onCard={(typed) => {
              setNewContact(null);
              onCreate(typed);
            }}
          />
        )}
      </Stack>
    </Input.Wrapper>
  );
}

type Contact = AnswerOf<'search-patient-contacts'>[0];
/**
 * The two kinds are told apart by `'card' in choice`, so a contact must not get a field of that
 * name.
 */
type Choice = FoundPatient | Contact;

/**
 * Searches patients and contacts for the same text and joins the answers, patients first. The list
 * waits for both, and for a patient answer that belongs to the current text, so it isn't filled in
 * halves.
 */
function useChoices(
  typed: string,
  excluded: readonly Pick<Relative, 'relatedPatientId' | 'relatedContactId'>[],
) {
  const { found, isCurrent, error, failed } = usePatientSearch(typed);
  const contacts = useAnswer('search-patient-contacts', { q: typed });
  // Compares a choice with the id of its own kind, because patient 7 and contact 7 are different
  // people. For a found patient, rows without a patient id are skipped, so that their null can't
  // match a patientId that is null as well.
  const isOffered = (choice: Choice) =>
    !excluded.some(({ relatedPatientId, relatedContactId }) =>
      'card' in choice
        ? relatedPatientId && choice.patientId === relatedPatientId
        : choice.id === relatedContactId,
    );
  const data = useMemo(
    () => isCurrent && found && contacts.data && [...found, ...contacts.data].filter(isOffered),
    [isCurrent, found, contacts.data],
  );
  // Anything falsy in `data` becomes undefined, which stands for no list yet. If both searches
  // fail, the error of the patient search is the one returned.
  return {
    data: data || undefined,
    error: error ?? contacts.error,
    notice: <NotAllAnswered failed={failed} />,
  };
}

/** Somebody who is no patient needs no card: a name and an address to write to are enough. */
function NewContact(props: {
  name: string;
  onAdd(contact: Omit<Contact, 'id'> | null): void;
  onCard(typed: string): void;
}) {
  const { t } = useTranslation();
  const [name, setName] = useState(props.name);
  const [email, setEmail] = useState('');
  // Errors appear only after a refused attempt. They are worked out from the current text, so each
  // one goes away as soon as its field is right.
  const [isRefused, setRefused] = useState(false);
  const add = () => {
    const contact = { name: name.trim(), email: email.trim() };
    // The trimmed values are tested and passed on, so a name made of spaces is refused.
    if (contact.name && isEmail(contact.email)) props.onAdd(contact);
    else setRefused(true);
  };
  // Enter adds and Escape cancels. Other keys return before the two calls below, since preventing
  // their default would stop the user from typing.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter') add();
    else if (event.key === 'Escape') props.onAdd(null);
    else return;
    // Keeps Enter from submitting a form around these fields. The inputs'
    // data-mantine-stop-propagation does the like for Mantine's own Escape handling, which would
    // close a modal around them.
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <Stack gap="sm">
      <FormRow>
        <TextInput
          label={t('patientRelations.contactName', 'Nom et prénom')}
          value={name}
          error={isRefused && !name.trim() && t('ui.required', 'À remplir')}
          onChange={(event) => setName(event.currentTarget.value)}
          onKeyDown={onKeyDown}
          data-mantine-stop-propagation
        />
        <TextInput
          autoFocus
          label={t('addOrUpdatePatient.email', 'E-mail')}
          value={email}
          error={
            isRefused &&
            !isEmail(email.trim()) &&
            t('patientRelations.invalidEmail', 'Cette adresse n’est pas valable.')
          }
          onChange={(event) => setEmail(event.currentTarget.value)}
          onKeyDown={onKeyDown}
          data-mantine-stop-propagation
        />
      </FormRow>
      <Group gap="sm">
        <Button variant="default" onClick={add}>
          {t('patientRelations.skipDossier', 'Ajouter sans fiche')}
        </Button>
        <Button variant="subtle" onClick={() => props.onCard(name)}>
          {t('patientRelations.createDossier', 'Créer une fiche')}
        </Button>
      </Group>
    </Stack>
  );
}
