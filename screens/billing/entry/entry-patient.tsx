/*
 * Finds the patient for an invoice and then shows whom it is for, with the facts that matter to
 * billing. `ChoosePatient` hands an id to its caller, while `EntryPatient` starts from an id,
 * loads the card and passes it to the summary. Both get a form element and its opener from
 * `usePatientForm`, and must render that element themselves for the form to appear.
 */
import { Anchor, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { addressLines, fullName, joined } from '#shared/documents/people.ts';
import { additionalInsuranceLabel } from '#shared/patients/insurance.ts';
import { type Patient, usePatient } from '../../patients/current-patient.ts';
import { valuesFromSearch } from '../../patients/form/card-values.ts';
import { usePatientForm } from '../../patients/form/patient-form.tsx';
import { numberOf } from '../../patients/search/patient-line.tsx';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { usePricing, useShortcuts } from './acts/reference-data.ts';
import classes from './steps.module.css';

/** Asks for the patient before the first step. */
export function ChoosePatient({ onChoose }: { onChoose(patientId: number): void }) {
  const { t } = useTranslation();
  // The form gets `onChoose` itself, so a new card goes on the same way as one that was picked.
  const [form, openForm] = usePatientForm(onChoose);
  // Prefetch the prices, so that the first act can be typed right after the name.
  usePricing(null);
  // Called for its loading alone, like the prices, as the result isn't used here. `EntryStep` asks
  // for the same shortcuts later.
  useShortcuts();
  // An empty choice is dropped in `onChange`, so the picker passes on only a real id.
  return (
    <div className={classes.choose}>
      <PatientPicker
        aria-label={t('invoiceStep1.patient', 'Patient')}
        autoFocus
        data-autofocus
        data-demo="invoice-patient"
        value={null}
        onChange={(patientId) => patientId && onChoose(patientId)}
        onCreate={(typed) => openForm({ values: valuesFromSearch(typed) })}
      />
      <Text c="dimmed">{t('invoiceStep1Page.noPatient', 'Choisissez d’abord le patient.')}</Text>
      {form}
    </div>
  );
}

/** Names the patient in the invoice dialog, which covers the patient header. `noAddress` stands for a missing one. */
export function EntryPatient({ patientId, noAddress }: { patientId: number; noAddress?: string }) {
  // Until the card is loaded, the name stays empty and the summary is left out.
  const { data: patient } = usePatient(patientId);
  const [form, openForm] = usePatientForm();
  return (
    <div className={classes.patient}>
      <b>{patient && fullName(patient)}</b>
      {patient && <Summary {...{ patient, noAddress }} onEdit={() => openForm({ patientId })} />}
      {form}
    </div>
  );
}

interface SummaryProps {
  patient: Patient;
  /**
   * The text of the error itself. Without it, a missing address goes unmentioned.
   */
  noAddress?: string;
  onEdit(): void;
}

function Summary({ patient, noAddress, onEdit }: SummaryProps) {
  const { t } = useTranslation();
  // The first entry isn't shown. The address counts as missing unless both others are there: a
  // street without a city still brings up `noAddress`.
  const [, street, city] = addressLines(patient);
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
  const additional = additionalInsuranceLabel(patient.additional_insurance, other);
  // Empty facts are skipped in the rendering. The text of each serves as its React key, so they
  // must differ from one another.
  const facts = [
    numberOf(patient),
    joined(' + ', patient.insurance, additional),
    joined(', ', street, city),
    patient.phone,
  ];
  return (
    <div className={classes.summary}>
      <div className={classes.facts}>
        {facts.map((fact) => fact && <span key={fact}>{fact}</span>)}
        {noAddress && !(street && city) && <Text c="var(--mantine-color-error)">{noAddress}</Text>}
        {patient.email && (
          <Anchor href={`mailto:${patient.email}`} size="sm">
            {patient.email}
          </Anchor>
        )}
      </div>
      <Anchor component="button" type="button" size="sm" onClick={onEdit}>
        {t('patientsPage.modify', 'Modifier')}
      </Anchor>
    </div>
  );
}
