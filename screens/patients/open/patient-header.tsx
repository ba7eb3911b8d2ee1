/*
 * Draws the banner for one patient and registers that patient as the open one. A layout effect
 * writes the patient and the current location to the store of open patients, from which the tab
 * strip draws its tabs. Once the name is known, a second effect reports the patient to the server.
 * The facts shown beside the name depend on the display settings, and the pin follows the server's
 * list.
 */
import { ActionIcon, Tooltip } from '@mantine/core';
import { IconPencil, IconPin, IconPinFilled } from '@tabler/icons-react';
import { type ReactNode, use, useEffect, useLayoutEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { addressLines, fullName, joined } from '#shared/documents/people.ts';
import { shownIdentity, trustOfNumber } from '#shared/patients/card.ts';
import { additionalInsuranceLabel } from '#shared/patients/insurance.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { makeRequest, useAction, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { BannerNameId } from '../../ui/pages/layouts.tsx';
import { type Patient, usePatient } from '../current-patient.ts';
import { usePatientForm } from '../form/patient-form.tsx';
import { PatientName } from '../search/patient-name.tsx';
import { formatAge } from './format-age.ts';
import { useOpenPatients } from './open-patients.ts';
import { SexIcon, useHeaderDisplay } from './patient-facts.tsx';
import classes from './patient-header.module.css';

/**
 * The banner of every page about one patient: `<WorkspacePage banner={<PatientHeader patientId={id} />}>`.
 * Showing it makes the patient the window's current one, and this page the one that his tab leads back to.
 */
export function PatientHeader({ patientId, actions }: { patientId: number; actions?: ReactNode }) {
  const { t } = useTranslation();
  // Until the card is there, the section shows only `actions` and the form. The effects still run,
  // so the tab exists before the name does.
  const { data: patient } = usePatient(patientId);
  const [form, openForm] = usePatientForm();
  useShownPatient(patientId, patient);
  const edit = t('patientHeader.edit', 'Modifier la fiche');
  return (
    <section
      className={classes.header}
      aria-label={t('pages.patient', 'Patient')}
      data-patient-header={patientId}
    >
      {patient && (
        <>
          <Identity patient={patient} />
          {actions && <span className={classes.newLine} />}
          <Tooltip label={edit}>
            <ActionIcon aria-label={edit} onClick={() => openForm({ patientId })}>
              <IconPencil size={18} />
            </ActionIcon>
          </Tooltip>
          <PinButton patientId={patientId} />
        </>
      )}
      <div className={classes.actions}>{actions}</div>
      {form}
    </section>
  );
}

/**
 * The two effects are separate because they depend on different things: the store must follow each
 * change of location, while the server only needs to hear of another doctor, patient or name.
 */
function useShownPatient(patientId: number, patient: Patient | null | undefined): void {
  const patients = useOpenPatients();
  const doctor = use(WindowDoctor);
  const { pathname, search, state } = useLocation();
  // A layout effect runs before the browser paints, so the store already has the new patient by
  // then.
  useLayoutEffect(() => {
    // `patientId` comes after the spread, so it wins over one in the location's state. A location
    // without state simply gives `{ patientId }`. The tab strip compares this id with the active
    // one, and passes the state back when it returns to the page.
    const page = { path: pathname + search, state: { ...state, patientId } };
    // `inNewTab` matters only for a patient without a tab, since `show` reuses an existing one
    // first.
    patients.show(patientId, page, { inNewTab: state?.inNewTab });
  }, [patients, patientId, pathname, search, state]);

  // A string compares by value, so a card that is loaded again under the same name sends nothing
  // twice.
  const patientName = patient && fullName(patient);
  useEffect(() => {
    if (!patientName) return;
    // A failure is only logged, and each request has its own catch, so one can fail without
    // affecting the other or the page.
    const log = (error: unknown) => console.error('[patients] the current patient was not noted:', error);
    makeRequest('set-current-patient', { patientId }, doctor).catch(log);
    makeRequest('add-recent-patient', { patientId, patientName }, doctor).catch(log);
  }, [doctor, patientId, patientName]);
}

function Identity({ patient }: { patient: Patient }) {
  const { t } = useTranslation();
  const { showAge, showSex, showMatricule } = useHeaderDisplay();
  // Birth date and sex are read through `shownIdentity`, whereas the name comes straight from the
  // card.
  const age = formatAge(t, shownIdentity(patient).birth_date);
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
  // The address goes in without its first line. The same text also serves as the tooltip.
  const details = joined(
    ' · ',
    joined(' + ', patient.insurance, additionalInsuranceLabel(patient.additional_insurance, other)),
    patient.phone,
    joined(', ', ...addressLines(patient).slice(1)),
  );
  return (
    <>
      <strong id={use(BannerNameId)} className={classes.name} data-demo="patient-name">
        {patient.title && <span>{patient.title} </span>}
        <PatientName surname={patient.surname} fullName={fullName(patient)} firstName={patient.name} />
      </strong>
      <span className={classes.facts}>
        {showSex && <SexIcon sex={shownIdentity(patient).sex} size={16} />}
        {showAge && age && <span>{`${age.longLabel} (${age.birthDateLabel})`}</span>}
        {showMatricule && trustOfNumber(patient) > 0 && <span>{formatMatricule(patient.matricule)}</span>}
      </span>
      <span className={classes.details} title={details} data-demo="patient-address">
        {details}
      </span>
    </>
  );
}

function PinButton({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  // Without an answer the list is empty, so the button offers to pin until the list has arrived.
  const pinned = useAnswer('get-pinned-patients', {}).data ?? [];
  const isPinned = pinned.some(({ patient_id }) => patient_id === patientId);
  // Both hooks run on every render, as React requires, and the click picks one of them. The button
  // keeps no state of its own: it changes when the list of pinned patients does.
  const pin = useAction('pin-patient');
  const unpin = useAction('unpin-patient');
  const label = isPinned ? t('patients.unpin', 'Ne plus épingler') : t('patients.pin', 'Épingler');
  return (
    <Tooltip label={label}>
      <ActionIcon
        aria-label={label}
        aria-pressed={isPinned}
        onClick={() => (isPinned ? unpin : pin).mutate({ id: patientId })}
      >
        {isPinned ? <IconPinFilled size={18} /> : <IconPin size={18} />}
      </ActionIcon>
    </Tooltip>
  );
}
