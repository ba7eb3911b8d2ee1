import { Anchor } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { addressLines, fullName, joined } from '#shared/documents/people.ts';
import { additionalInsuranceLabel } from '#shared/patients/insurance.ts';
import { valuesFromSearch } from '../../patients/card-values.ts';
import { type Patient, usePatient } from '../../patients/current-patient.ts';
import { usePatientForm } from '../../patients/patient-form.tsx';
import { numberOf } from '../../patients/patient-line.tsx';
import { PatientPicker } from '../../patients/patient-picker.tsx';
import classes from './steps.module.css';

interface Props {
  patientId: number | null;
  /** The invoice was begun from his record or his appointment. */
  isGiven: boolean;
  onChange(patientId: number | null): void;
}

/** Whom the invoice is for, and what tells at a glance that he is the right one. */
export function EntryPatient({ patientId, isGiven, onChange }: Props) {
  const { t } = useTranslation();
  const { data: patient } = usePatient(patientId);
  const [form, openForm] = usePatientForm(onChange);
  return (
    <div className={classes.patient} data-given={isGiven}>
      {isGiven ? (
        <b>{patient && fullName(patient)}</b>
      ) : (
        <PatientPicker
          aria-label={t('invoiceStep1.patient', 'Patient')}
          {...(patientId === null && { autoFocus: true, 'data-autofocus': true })}
          value={patientId}
          onChange={onChange}
          onCreate={(typed) => openForm({ values: valuesFromSearch(typed) })}
        />
      )}
      {patient && <Summary patient={patient} onEdit={() => openForm({ patientId: patient.id })} />}
      {form}
    </div>
  );
}

function Summary({ patient, onEdit }: { patient: Patient; onEdit(): void }) {
  const { t } = useTranslation();
  const [, street, city] = addressLines(patient);
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
  const additional = additionalInsuranceLabel(patient.additional_insurance, other);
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
