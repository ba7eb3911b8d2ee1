/*
 * Decides which patient a page is about and renders his card without medical data.
 * `WithOpenPatient` picks the id, loads the card and passes it to its children; if there is no
 * card, `RemovedPatient` takes the place of the page and offers the surviving card, or else the
 * search. `PatientCard` lays out the facts and relatives, with slots that extensions fill by
 * patient id. Moving to a surviving card and deleting one both update the shared open patients
 * before the page changes.
 */
import { ActionIcon, Anchor, Button, Group, Paper, Tooltip } from '@mantine/core';
import { IconTrash } from '@tabler/icons-react';
import { type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, Navigate, useLocation, useNavigate } from 'react-router';
import { printedDay } from '#shared/dates.ts';
import { addressLines, fullName, joined } from '#shared/documents/people.ts';
import { shownIdentity, trustOfNumber } from '#shared/patients/card.ts';
import { additionalInsuranceLabel } from '#shared/patients/insurance.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { useAnswer } from '../data/operations.ts';
import { usePermission } from '../shell/context.ts';
import { Slots } from '../shell/extensions.tsx';
import { WorkspacePage } from '../ui/pages/layouts.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { type Patient, useCurrentPatient, useOpenPatient, usePatient } from './current-patient.ts';
import { patientActions, patientCardSections, patientFooter, textsWithoutCard } from './extension-points.ts';
import { useIsStillEdited } from './form/edited-cards.ts';
import { relationName } from './form/relation-names.ts';
import { formatAge } from './open/format-age.ts';
import { useOpenPatients } from './open/open-patients.ts';
import { PatientHeader } from './open/patient-header.tsx';
import classes from './patient-page.module.css';
import { useRemovePatient } from './remove-patient.tsx';
import { removedText } from './removed-text.ts';

/** Renders the patient whom the address names, or the one who was open last. */
export function WithOpenPatient({ children }: { children(patient: Patient): ReactNode }) {
  // The patient who was open last, used only when the address carries no id in its state.
  const current = useCurrentPatient().patientId;
  const patientId = (useLocation().state as { patientId?: number } | null)?.patientId ?? current;
  const card = usePatient(patientId);
  // Holds the last card that was loaded, because `card.data` turns null once the card is gone.
  const last = useRef<Patient>(undefined);
  if (card.data) last.current = card.data;
  // Null means that there is no card, whereas undefined is an answer still to come. The hook
  // stands above the early return, since hooks have to run in the same order on each render.
  const isStillEdited = useIsStillEdited(patientId, card.data === null);
  // Nobody is named and nobody was open. `replace` keeps this address out of the history, so going
  // back doesn't end in the same redirect.
  if (patientId === null) return <Navigate to="/patients/patient-search" replace />;
  // A card that vanishes while it is being edited stays on the page, so that the forms on it
  // aren't unmounted. The id has to match: if patient 5 was loaded last and the address now names
  // 8, the card of 5 must not stand in for him.
  const shown = isStillEdited && last.current?.id === patientId ? last.current : card.data;
  return (
    <Answered by={{ ...card, data: shown }} empty={<RemovedPatient patientId={patientId} />}>
      {children}
    </Answered>
  );
}

/** Names a patient whose card is gone, and leads to the one that took over his record. */
export function RemovedPatient({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  // Asked only from here, once the patient's card is known to be missing.
  const removed = useAnswer('get-deleted-patient', { id: patientId });
  // Without an answer both are empty, and just the search button is offered. Restoring needs a
  // `card` in the answer, and a survivor takes precedence over both buttons.
  const { card, survivorId = null } = removed.data ?? {};
  // Waits in silence, so that the search button doesn't show briefly before the button to the
  // survivor.
  if (removed.isPending) return null;
  return (
    <WorkspacePage>
      <Empty
        action={
          survivorId ? (
            <SurvivorButton {...{ patientId, survivorId }} />
          ) : (
            <Group justify="center">
              <Button component={Link} to="/patients/patient-search">
                {t('patients.find', 'Rechercher un patient')}
              </Button>
              {card && (
                <Button variant="default" component={Link} to="/settings/patients" state={{ tab: 'deleted' }}>
                  {t('deletedPatients.restore', 'Restaurer')}
                </Button>
              )}
            </Group>
          )
        }
      >
        {removedText(t, removed.data)}
      </Empty>
      <Slots point={textsWithoutCard} props={{ patientId }} />
    </WorkspacePage>
  );
}

/** Leads to the card that took over the record, with the forms that are open for the one that is gone. */
function SurvivorButton({ patientId, survivorId }: { patientId: number; survivorId: number }) {
  // A component of its own, so its hooks run only where there is a survivor to open.
  const { t } = useTranslation();
  const patients = useOpenPatients();
  const openPatient = useOpenPatient();
  const open = async () => {
    // Goes before the opening, so that the forms already belong to the survivor when his page
    // appears.
    patients.takeOver(patientId, survivorId);
    await openPatient(survivorId);
  };
  return <Button onClick={open}>{t('patients.openSurvivor', 'Ouvrir la fiche commune')}</Button>;
}

/** A patient's page without medical data. */
export function PatientCard({ patient }: { patient: Patient }) {
  const { t } = useTranslation();

  // The date comes from `shownIdentity`, not straight from the stored field, and the age is worked
  // out from the same date, so the two can't contradict each other.
  const birthDate = shownIdentity(patient).birth_date;
  const age = formatAge(t, birthDate);
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
  // Label and value of each line. An empty value drops the whole line when the list is rendered:
  // no e-mail, no line, and likewise for a matricule whose `trustOfNumber` is 0. When no age can
  // be formed, the date stands alone.
  const facts: [string, ReactNode][] = [
    [
      t('addOrUpdatePatient.birthDate', 'Date de naissance'),
      age ? `${age.birthDateLabel} (${age.longLabel})` : printedDay(birthDate),
    ],
    [
      t('addOrUpdatePatient.matricule', 'Matricule'),
      trustOfNumber(patient) ? formatMatricule(patient.matricule) : null,
    ],
    [t('addOrUpdatePatient.phone', 'Téléphone'), joined(' · ', patient.phone, patient.additional_phone)],
    [
      t('addOrUpdatePatient.email', 'E-mail'),
      patient.email && <Anchor href={`mailto:${patient.email}`}>{patient.email}</Anchor>,
    ],
    [t('patients.address', 'Adresse'), joined(', ', ...addressLines(patient).slice(1))],
    [
      t('addOrUpdatePatient.insurance', 'Caisse de maladie'),
      joined(' + ', patient.insurance, additionalInsuranceLabel(patient.additional_insurance, other)),
    ],
  ];
  return (
    <WorkspacePage
      banner={
        <PatientHeader
          patientId={patient.id}
          actions={
            <>
              <Slots point={patientActions} props={{ patientId: patient.id }} />
              <DeleteButton patient={patient} />
            </>
          }
        />
      }
    >
      <Paper p="lg">
        <dl className={classes.facts}>
          {facts.map(
            ([label, value]) =>
              value && (
                <Fact key={label} label={label}>
                  {value}
                </Fact>
              ),
          )}
          <Relatives patientId={patient.id} />
        </dl>
      </Paper>
      <Slots point={patientCardSections} props={{ patientId: patient.id }} />
      <Slots point={patientFooter} props={{ patientId: patient.id }} />
    </WorkspacePage>
  );
}

/**
 * The `div` keeps a term and its description together, which HTML allows inside a `dl`.
 */
function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  );
}

/**
 * Adds its lines to the list of facts around it, so it returns a fragment and must be rendered
 * inside a `dl`.
 */
function Relatives({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const openPatient = useOpenPatient();
  // Counts as empty until the answer is there. The other facts don't wait for relatives or payers.
  const relatives = useAnswer('get-patient-relations', { id: patientId }).data ?? [];
  const payers = useAnswer('get-patient-payer-organizations', { id: patientId }).data ?? [];
  return (
    <>
      {relatives.map((relative) => {
        const name = fullName(relative);
        // A constant of its own keeps the null check valid inside the click handler, which
        // TypeScript wouldn't grant for the property.
        const { relatedPatientId } = relative;
        return (
          <Fact key={relative.id} label={relationName(t, relative.relationType)}>
            {relatedPatientId ? (
              <Anchor component="button" type="button" onClick={() => openPatient(relatedPatientId)}>
                {name}
              </Anchor>
            ) : (
              joined(' · ', name, relative.email)
            )}
          </Fact>
        );
      })}
      {payers.length > 0 && (
        <Fact label={t('payerOrganizations.title', 'Organismes payeurs')}>
          {payers.map(({ name }) => name).join(', ')}
        </Fact>
      )}
    </>
  );
}

export function DeleteButton({ patient }: { patient: Patient }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const patients = useOpenPatients();
  const removePatient = useRemovePatient();
  // Hides the button from those who may not delete. No hook may be added below this line, since it
  // would be skipped on some renders.
  if (!usePermission('patient.delete')) return null;
  const remove = async () => {
    // Ends here when the card wasn't removed, and leaves the patient open and the page as it is.
    if (!(await removePatient({ id: patient.id, name: fullName(patient) }))) return;
    // The removed patient leaves the open ones first. Otherwise the page would still count him as
    // open after moving to the search.
    patients.close(patient.id);
    await navigate('/patients/patient-search');
  };
  const label = t('patientsPage.delete', 'Supprimer la fiche');
  return (
    <Tooltip label={label}>
      <ActionIcon aria-label={label} onClick={remove}>
        <IconTrash size={18} />
      </ActionIcon>
    </Tooltip>
  );
}
