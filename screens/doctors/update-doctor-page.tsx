/*
 * Shows the open doctor's record for editing, the state of his certificate, and the buttons to
 * archive or remove him. One get-doctor answer feeds the page, and without a doctor it offers to
 * add one. The record form keeps unsaved edits apart from the stored row, sends just the
 * differences, and fetches the row again before it drops the edits. Removal first gathers what
 * would go out of sight and puts it into the question, and nothing is deleted before a yes.
 */
import { Anchor, Badge, Button, Group, List, Stack, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, useNavigate } from 'react-router';
import { printedProviderCode } from '#shared/doctors/provider-code.ts';
import { notifyError } from '../data/notifications.ts';
import { formatNumber } from '../data/numbers.ts';
import { type AnswerOf, useAction, useAnswer, useRequest } from '../data/operations.ts';
import { useDoctorName, useInstallation } from '../shell/context.ts';
import { Form } from '../ui/forms/form.tsx';
import { FormRow } from '../ui/forms/form-row.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { DoctorForm } from './doctor-form.tsx';
import { OnEsantePortal } from './on-esante-portal.tsx';

type Doctor = NonNullable<AnswerOf<'get-doctor'>>;

/** The open doctor's details and certificate, and archiving or removal. */
export function UpdateDoctorPage() {
  const { t } = useTranslation();
  const doctor = useAnswer('get-doctor', {});
  // The flag is a number in the row, so it is compared with 1.
  const isArchived = doctor.data?.archived === 1;
  return (
    <SettingsPage
      actions={
        isArchived && (
          <Badge variant="outline" color="gray" data-testid="doctor-archived-badge">
            {t('multiDb.archived', 'Archivé')}
          </Badge>
        )
      }
    >
      <Answered by={doctor} empty={<NoRecord />}>
        {(row) => (
          <Stack gap="xl">
            <Section title={t('updateDoctorPage.record', 'Fiche')} wide>
              <DoctorRecord key={row.id} doctor={row} refetch={doctor.refetch} />
            </Section>
            <Section title={t('updateDoctorPage.certificate', 'Certificat')}>
              <Certificate />
              <Anchor component={Link} to="/settings/activation">
                {t('pages.activation', 'Activer les services de la CNS')}
              </Anchor>
            </Section>
            <Section title={t('updateDoctorPage.account', 'Compte')}>
              <AccountEnd doctor={row} />
            </Section>
          </Stack>
        )}
      </Answered>
    </SettingsPage>
  );
}

/** A database that was set up without one, or whose doctor was removed while this window stood open. */
function NoRecord() {
  const { t } = useTranslation();
  const action = (
    <Button component={Link} to="/settings/add-doctor-step3">
      {t('pages.addDoctor', 'Ajouter un médecin')}
    </Button>
  );
  return (
    <Empty action={action}>{t('updateDoctorPage.noRecord', 'Ce compte n’a pas encore de fiche.')}</Empty>
  );
}

/**
 * Turns a stored row into form values. Optional columns become '' when null, and the speciality
 * number becomes a string to match the list: 12 gives '12', null or 0 gives ''. The save below
 * undoes this for the speciality.
 */
const valuesOf = (doctor: Doctor) => ({
  title: doctor.title,
  name: doctor.name,
  surname: doctor.surname,
  specialty: doctor.specialty_v2 ? String(doctor.specialty_v2) : '',
  specialty_text: doctor.specialty_v2_text ?? '',
  numeroRue: doctor.numeroRue ?? '',
  rue: doctor.rue ?? '',
  codePostal: doctor.codePostal ?? '',
  localite: doctor.localite ?? '',
  telephone: doctor.telephone ?? '',
  fax: doctor.fax ?? '',
  email: doctor.email ?? '',
  healthId: doctor.health_id,
});

/**
 * The fields of DoctorForm plus the eHealth id, which this page adds through `numbers`.
 */
type Values = ReturnType<typeof valuesOf>;

/**
 * The page gives this component the row's id as its key, so another doctor's row starts it afresh
 * and edits don't carry over from one doctor to the next.
 */
function DoctorRecord({ doctor, refetch }: { doctor: Doctor; refetch(): Promise<unknown> }) {
  const { t } = useTranslation();
  // Needed to decide whether the eHealth id is required, which it is for encrypted invoice
  // numbers. Until the answer arrives, the field is optional.
  const { data: billing } = useAnswer('get-billing-settings', {});
  // Kept apart from the stored values, so that what a colleague saves appears in the other fields.
  const [edits, setEdits] = useState<Partial<Values>>({});
  const stored = valuesOf(doctor);
  // Edits lie over the stored values. A field without an edit follows the row when it is fetched
  // again.
  const values = { ...stored, ...edits };
  const change = (changes: Partial<Values>) => setEdits((before) => ({ ...before, ...changes }));
  // Compared by value, so an edit that is typed back isn't a change: "Anna" to "Ann" and again to
  // "Anna" leaves an entry in edits but nothing to save.
  const changed = Object.entries(edits).filter(([name, value]) => value !== stored[name as keyof Values]);
  const update = useAction('update-doctor', {
    done: t('updateDoctorPage.updateSuccess', 'Fiche enregistrée.'),
  });
  // If the update fails, the steps after it don't run, and the edits stay in the form for another
  // try.
  const save = async () => {
    // The speciality is taken out because it is the one field that has to be converted before
    // sending.
    const { specialty, ...card }: Partial<Values> = Object.fromEntries(changed);
    // Three cases must stay distinct: '12' is sent as 12, '' says that the speciality was cleared,
    // and undefined says that it wasn't changed. A plain Number('') would turn a cleared one into
    // 0.
    await update.mutateAsync({
      ...card,
      specialty: specialty ? Number(specialty) : (specialty as '' | undefined),
    });
    // Must come before the edits are dropped, or the fields would show the old stored values until
    // the new row arrives.
    await refetch();
    // `edits` is the object from the render in which the save began. If something was typed
    // meanwhile, the state holds a newer object and is kept. Fields already saved then equal the
    // refetched row and drop out of `changed` by themselves.
    setEdits((now) => (now === edits ? {} : now));
  };
  return (
    <Form
      isPage
      submit={t('updateDoctorPage.save', 'Enregistrer')}
      isChanged={changed.length > 0}
      onSubmit={save}
    >
      <DoctorForm
        values={values}
        onChange={change}
        numbers={
          <FormRow>
            <TextInput
              label={t('doctorForm.codePrestataire', 'Code prestataire')}
              value={printedProviderCode(doctor.code_prestataire)}
              variant="filled"
              readOnly
            />
            <TextInput
              label={t('doctorForm.eHealthId', 'Identifiant eSanté')}
              description={
                <OnEsantePortal>
                  {t('doctorForm.eHealthIdDescription', 'Il figure sur le portail eSanté.')}
                </OnEsantePortal>
              }
              inputMode="numeric"
              required={billing?.invoiceNumberFormat === 'encrypted-number'}
              minLength={2}
              data-required-message={
                values.healthId
                  ? t('updateDoctorPage.validation.eHealthId', 'Ce numéro est trop court.')
                  : t(
                      'updateDoctorPage.validation.eHealthIdForEncryptedNumber',
                      'Les numéros de facture en lettres en ont besoin.',
                    )
              }
              value={values.healthId}
              onChange={(event) => change({ healthId: event.currentTarget.value.replace(/\D/g, '') })}
            />
          </FormRow>
        }
      />
    </Form>
  );
}

function Certificate() {
  const { t } = useTranslation();
  // Has three states: true, false, and undefined while there is no answer. In the last case
  // neither label is shown, so a missing certificate isn't reported too early.
  const { data: isThere } = useAnswer('is-doctor-pkey-decrypting', {});
  return (
    <Group gap="lg">
      {isThere === true && <Text>{t('updateDoctorPage.keyInPlace', 'En place')}</Text>}
      {isThere === false && <Badge color="yellow">{t('updateDoctorPage.keyMissing', 'Il manque')}</Badge>}
      <Button variant="default" component={Link} to="/settings/update-doctor-key">
        {isThere ? t('updateDoctorPage.editKey', 'Remplacer') : t('updateDoctorPage.addKey', 'Ajouter')}
      </Button>
    </Group>
  );
}

/** An archived doctor keeps everything and can come back; a removed one leaves the list. */
function AccountEnd({ doctor }: { doctor: Doctor }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const request = useRequest();
  const nameOf = useDoctorName();
  // Affects the wording alone: with a single doctor, the paragraph about colleagues is left out of
  // the question.
  const hasColleagues = useInstallation().doctors.length > 1;
  const isArchived = doctor.archived === 1;
  const name = doctor.title_name_surname;
  // Serves both directions. The message goes by the state before the change, so an archived doctor
  // is announced as being back.
  const archive = useAction('archive-doctor', {
    done: isArchived
      ? t('updateDoctorPage.unarchiveDone', '{{name}} est de retour.', { name })
      : t('updateDoctorPage.archiveDone', '{{name}} est archivé.', { name }),
  });
  const remove = useAction('delete-doctor', {
    done: t('updateDoctorPage.deleteSuccess', '{{name}} n’est plus dans la liste.', { name }),
    // Runs after a successful removal only; if it fails, the page stays open.
    onSuccess: () => navigate('/leave'),
  });

  const changeArchived = async () => {
    const question = {
      title: t('updateDoctorPage.archiveTitle', 'Archiver {{name}} ?', { name }),
      message: t(
        'updateDoctorPage.archiveConfirm',
        'Son compte reste lisible, à part des autres, et peut revenir à tout moment.',
      ),
      yes: t('updateDoctorPage.archive', 'Archiver'),
      isHarmless: true,
    };
    // Bringing a doctor back needs no question, as isArchived ends the test before confirm is
    // called. Archiving waits for a yes. The value sent is the opposite of the current state.
    if (isArchived || (await confirm(question))) archive.mutate({ archived: !isArchived });
  };
  const removeDoctor = async () => {
    // All three answers are needed to word the question. If one request fails, the whole step
    // rejects before anything is asked or removed, and the button's catch reports the error.
    const [keepers, { unpaid }, tasks] = await Promise.all([
      request('get-fixed-data-keepers', {}),
      request('get-billing-dashboard', {}),
      request('count-open-tasks', {}),
    ]);
    // The unpaid invoices come in groups, each with a count and an amount: groups of 2 and 3 make
    // 5 invoices. The sum also picks the singular or plural text.
    const invoices = unpaid.reduce((sum, { count }) => sum + count, 0);
    // Amounts are added as hundredths of a euro and divided once at the end: 12550 and 450 give
    // 13000, shown as 130 euros with decimals.
    const amount = formatNumber(unpaid.reduce((sum, invoice) => sum + invoice.amount, 0) / 100, 2, 2);
    // Scheduled tasks count as open ones here: 4 open and 2 scheduled are announced as 6.
    const openTasks = tasks.open + tasks.scheduled;
    // Lines with a count of zero are left out, as is the paragraph on who takes over shared data
    // when there are no keepers. The line on appointments is always there and has no count.
    const question = {
      title: t('updateDoctorPage.areYouSure', 'Retirer {{name}} du cabinet ?', { name }),
      message: (
        <Stack>
          <Text>
            {t(
              'updateDoctorPage.confirmDelete',
              'Son compte ne s’ouvrira plus, et son certificat sera effacé. Ses données restent sur le disque, mais ne seront plus sauvegardées : vous les retrouverez si vous ajoutez à nouveau ce médecin avec le même code prestataire.',
            )}
          </Text>
          <div>
            <Text>{t('updateDoctorPage.outOfSight', 'Plus personne ne verra :')}</Text>
            <List>
              {invoices > 0 && (
                <List.Item>
                  {t('updateDoctorPage.unpaid', {
                    count: invoices,
                    amount,
                    defaultValue_one: '{{count}} facture envoyée et impayée ({{amount}} €)',
                    defaultValue_other: '{{count}} factures envoyées et impayées ({{amount}} €)',
                  })}
                </List.Item>
              )}
              {openTasks > 0 && (
                <List.Item>
                  {t('updateDoctorPage.openTasks', {
                    count: openTasks,
                    defaultValue_one: '{{count}} tâche ouverte',
                    defaultValue_other: '{{count}} tâches ouvertes',
                  })}
                </List.Item>
              )}
              <List.Item>{t('updateDoctorPage.appointments', 'ses rendez-vous à venir')}</List.Item>
            </List>
          </div>
          {hasColleagues && (
            <Text>
              {t(
                'updateDoctorPage.recordsGone',
                'Ses collègues ne verront plus ses visites ni ses documents. « Archiver » les garde lisibles.',
              )}
            </Text>
          )}
          {keepers.length > 0 && (
            <Text>
              {t(
                'updateDoctorPage.fixedDataMove',
                'Les données fixes et les traitements chroniques des patients communs passent à {{doctors}}.',
                { doctors: keepers.map(nameOf).join(', ') },
              )}
            </Text>
          )}
        </Stack>
      ),
      yes: t('updateDoctorPage.delete', 'Retirer'),
    };
    // Closing the question without a yes ends here, with nothing changed.
    if (await confirm(question)) remove.mutate({});
  };
  return (
    <Group>
      <Button
        variant="default"
        loading={archive.isPending}
        onClick={changeArchived}
        data-testid="doctor-archive-toggle"
      >
        {isArchived
          ? t('updateDoctorPage.unarchive', 'Sortir des archives')
          : t('updateDoctorPage.archive', 'Archiver')}
      </Button>
      <Button
        variant="light"
        color="red"
        loading={remove.isPending}
        onClick={() => removeDoctor().catch(notifyError)}
      >
        {t('updateDoctorPage.remove', 'Retirer du cabinet')}
      </Button>
    </Group>
  );
}
