/*
 * Finds patients by matricule or by name and birth date, or opens a record by its id alone, and
 * shows a card for each person found. The people found are kept here, but the chosen one belongs
 * to the parent: it goes out through `onChoose` and comes back as `patient`. A card counts as
 * chosen when it is the very same object, so the objects in `found` must be handed on uncopied.
 * The chosen card also offers the check of access rights and the presence password.
 */
import { Button, Divider, Group, Paper, Stack, Text, TextInput, Title } from '@mantine/core';
import { IconKey, IconShieldCheck } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { flattenAccessRights } from '#shared/esante/access-rights.ts';
import { notifyError } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { useFields } from '../../ui/forms/use-fields.ts';
import { useCardTask } from '../card/use-card.tsx';
import { compactDay, printedHl7Day } from './hl7-day.ts';
import classes from './page.module.css';
import type { SharedPatient } from './page.tsx';
import { PresencePasswordModal } from './presence-password-modal.tsx';

/**
 * `onChoose(null)` means that nobody is chosen any more. The parent then drops the documents and
 * dialogs of the former patient. `SharedPatient` must stay a type-only import, since page.tsx
 * imports values from this module and would otherwise form a cycle with it.
 */
interface Props {
  patient: SharedPatient | null;
  onChoose(patient: SharedPatient | null): void;
}

/** A record that was opened by its id alone can be read, but nothing may be added: nobody knows whose it is. */
export const isIdentified = ({ lastname }: SharedPatient): boolean => lastname !== '';

/**
 * Builds a full patient around a bare id, so that the cards and the document search need no
 * special case. The empty `lastname` is what makes `isIdentified` false and so hides the ways to
 * add or replace documents. Empty texts and lists also drop out of the card, which leaves the id
 * as its only row.
 */
const unidentified = (dspId: string): SharedPatient => {
  const unknown = { familyNameBR: '', familyNameSP: '', givenName: '', birthDate: '', sex: '' };
  const noState = { matchRate: '', ehrState: '', other: '', addresses: [], additionalFields: {} };
  return {
    dspId,
    matricule: '',
    lastname: '',
    firstname: '',
    birthDate: '',
    gender: '',
    match: { id: dspId, dspId, ...unknown, ...noState },
  };
};

/**
 * Both the start value of the search fields and what `openById` resets them to. The cast lets the
 * birth date hold a text later on, since a plain null would fix its type to null.
 */
const nobody = { matricule: '', lastname: '', firstname: '', birthDate: null as string | null };

/** Finds a patient on the platform, and shows who was found. */
export function PatientPanel({ patient, onChoose }: Props) {
  const { t } = useTranslation();
  const request = useRequest();
  const [typed, field, change] = useFields(nobody);
  const [dspId, setDspId] = useState('');
  const [found, setFound] = useState<SharedPatient[]>([]);
  // Spaces, dots, hyphens and slashes are taken out of the matricule, so "12 34-56.7/8" is sent as
  // "12345678". A missing birth date goes out as an empty text, not as null.
  const lookup = useCardTask((given: typeof typed) =>
    request('find-shared-patients', {
      ...given,
      matricule: given.matricule.replace(/[\s.\-/]/g, ''),
      birthDate: given.birthDate ? compactDay(given.birthDate) : '',
    }),
  );

  // Needs a matricule, or all three of last name, first name and birth date. A last name alone is
  // refused with the hint before anything is cleared, so the present patient stays open.
  async function search() {
    const { matricule, lastname, firstname, birthDate } = typed;
    if (!matricule.trim() && !(lastname.trim() && firstname.trim() && birthDate))
      return notifyError(
        new ExplainedError(
          t('dsp.lookupHint', 'Indiquez le matricule, ou le nom, le prénom et la date de naissance.'),
        ),
      );
    // The old result and the chosen patient go before the request starts. Otherwise the former
    // patient's documents would stay on screen, and could be added to, while somebody else is
    // being looked up.
    setFound([]);
    setDspId('');
    onChoose(null);
    // A lookup that brings no answer counts as nobody found: no card is shown and no patient is
    // chosen.
    const people = (await lookup.run(typed)) ?? [];
    setFound(people);
    // Several people may answer to one name: only the user knows who is meant.
    if (people.length === 1) onChoose(people[0]!);
  }

  // The form is held back while a lookup runs, because a late answer of that lookup would replace
  // the record opened here. The typed name is emptied, since nothing ties it to this id.
  function openById() {
    const record = unidentified(dspId.trim());
    change(nobody);
    // The same object goes into the list and to the parent. A second call of `unidentified` would
    // give an equal but different object, and its card would never show as chosen.
    setFound([record]);
    onChoose(record);
  }

  // The button of a card is offered only when several people were found, as a single one is chosen
  // already. The upper form loses its emphasis once there is a patient.
  return (
    <section className={`${classes.panel} ${classes.patient}`} aria-label={t('dsp.patient', 'Patient')}>
      <Form
        submit={t('dsp.lookup', 'Chercher')}
        guard={false}
        isMinor={patient !== null}
        isBusy={lookup.isRunning}
        onSubmit={search}
      >
        <Stack gap="xs">
          <TextInput
            autoFocus
            label={t('dsp.matricule', 'Matricule')}
            autoComplete="off"
            {...field('matricule')}
          />
          <Divider label={t('dsp.or', 'ou')} />
          <TextInput
            label={t('dsp.lastname', 'Nom de naissance')}
            autoComplete="off"
            {...field('lastname')}
          />
          <TextInput label={t('dsp.firstname', 'Prénom')} autoComplete="off" {...field('firstname')} />
          <DateField
            means="lifetime"
            label={t('dsp.birthDate', 'Date de naissance')}
            {...field('birthDate')}
          />
        </Stack>
      </Form>
      {found.length > 1 && (
        <Text role="status">
          {t('dsp.several', 'Plusieurs personnes répondent à cette recherche. Choisissez la bonne.')}
        </Text>
      )}
      {found.map((person, index) => (
        <Person
          key={person.match.id}
          person={person}
          title={t('dsp.match', 'Personne {{number}}', { number: index + 1 })}
          isChosen={person === patient}
          onChoose={found.length > 1 ? () => onChoose(person) : undefined}
        />
      ))}
      <Form
        submit={t('dsp.openById', 'Ouvrir ce dossier')}
        guard={false}
        isMinor
        isComplete={dspId.trim() !== '' && !lookup.isRunning}
        onSubmit={openById}
      >
        <TextInput
          label={t('dsp.rowDspIdentifier', 'Identifiant DSP')}
          autoComplete="off"
          value={dspId}
          onChange={(event) => setDspId(event.currentTarget.value)}
        />
      </Form>
    </section>
  );
}

function Person(props: { person: SharedPatient; title: string; isChosen: boolean; onChoose?(): void }) {
  const { t } = useTranslation();
  const { person, title, isChosen, onChoose } = props;
  const { match } = person;
  // Label and value of each line of the card. A value is a text or a list of texts, and both have
  // a `length`, so one test further down leaves out the empty ones. An empty match rate stays
  // empty instead of turning into a lone " %". The additional fields are sorted by key to keep
  // their order steady, and their keys serve as labels.
  const rows: [string, string | readonly string[]][] = [
    [t('dsp.rowDspIdentifier', 'Identifiant DSP'), match.id],
    [t('dsp.matricule', 'Matricule'), person.matricule],
    [t('dsp.rowMatchRate', 'Concordance'), match.matchRate && `${match.matchRate} %`],
    [t('dsp.lastname', 'Nom de naissance'), match.familyNameBR],
    [t('dsp.rowCurrentName', 'Nom actuel'), match.familyNameSP],
    [t('dsp.firstname', 'Prénom'), match.givenName],
    [t('dsp.rowBirthDate', 'Né(e) le'), printedHl7Day(match.birthDate)],
    [t('dsp.rowGender', 'Sexe'), match.sex],
    [t('dsp.rowState', 'État du dossier'), match.ehrState],
    [t('dsp.rowOther', 'Autre'), match.other],
    [t('dsp.rowAddresses', 'Adresses'), match.addresses],
    ...Object.entries(match.additionalFields).sort(([one], [other]) => (one < other ? -1 : 1)),
  ];
  // The label is also the React key of its row, so an additional field must not bear the same name
  // as one of the fixed labels. A list such as the addresses is joined with line breaks into one
  // cell.
  return (
    <Paper withBorder p="md">
      <Stack gap="sm">
        <Group justify="space-between" wrap="nowrap">
          <Title order={2} size="h4" title={title}>
            {isIdentified(person)
              ? `${person.firstname} ${person.lastname}`
              : t('dsp.patientUnknown', 'Patient non indiqué')}
          </Title>
          {onChoose && !isChosen && (
            <Button size="xs" variant="default" onClick={onChoose}>
              {t('dsp.choose', 'Choisir')}
            </Button>
          )}
        </Group>
        <dl className={classes.facts}>
          {rows.map(([label, value]) =>
            value.length ? (
              <div key={label} style={{ display: 'contents' }}>
                <dt>{label}</dt>
                <dd>{[value].flat().join('\n')}</dd>
              </div>
            ) : null,
          )}
        </dl>
        {isChosen && <Access dspId={person.dspId} />}
      </Stack>
    </Paper>
  );
}

/**
 * Mounted for the chosen card only, so its state begins anew when another person is chosen, and
 * the rights of one patient never show under another.
 */
function Access({ dspId }: { dspId: string }) {
  const { t } = useTranslation();
  const request = useRequest();
  // Null means that no check has answered yet and shows nothing. An empty list means that an
  // answer came without any right, which gets a message of its own.
  const [rights, setRights] = useState<{ path: string; value: string }[] | null>(null);
  const [isAsking, setAsking] = useState(false);
  const [hasPassword, setHasPassword] = useState(false);
  const check = useCardTask(() => request('check-shared-record-access', { dspId }));
  const keep = async (password: string) => {
    await request('enter-presence-password', { dspId, password }).catch(notifyError);
    setHasPassword(password !== '');
    setAsking(false);
  };
  return (
    <>
      <Group gap="xs">
        <Button
          size="xs"
          variant="default"
          leftSection={<IconShieldCheck size={14} />}
          loading={check.isRunning}
          onClick={async () => {
            const answer = await check.run();
            // A check without an answer leaves the rights of an earlier check on screen.
            if (answer) setRights(flattenAccessRights(answer));
          }}
        >
          {t('dsp.checkAccess', 'Vérifier mes droits')}
        </Button>
        <Button
          size="xs"
          variant={hasPassword ? 'light' : 'default'}
          leftSection={<IconKey size={14} />}
          onClick={() => setAsking(true)}
        >
          {t('presencePassword.modalTitle', 'Mot de passe de présence')}
        </Button>
      </Group>
      {rights && (
        <dl className={classes.facts} aria-label={t('dsp.accessRights', 'Droits d’accès')}>
          {rights.map(({ path, value }) => (
            <div key={path} style={{ display: 'contents' }}>
              <dt>{path}</dt>
              <dd>{value || '–'}</dd>
            </div>
          ))}
        </dl>
      )}
      {rights?.length === 0 && (
        <Text c="dimmed">{t('dsp.noRights', 'La réponse ne contient aucun droit.')}</Text>
      )}
      {isAsking && (
        <PresencePasswordModal hasPassword={hasPassword} onSave={keep} onClose={() => setAsking(false)} />
      )}
    </>
  );
}
