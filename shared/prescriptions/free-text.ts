/*
 * Fills the tokens of a prescription's plain text from the patient, the doctor and the patient's
 * record. The patient's values and the doctor's details go into one map together with three record
 * texts that start empty. The caller's `record` is spread last, so it wins over these, and a token
 * that it leaves out is filled with nothing.
 */
import { formatPostalCode } from '../countries.ts';
import { fill } from '../documents/fill.ts';
import { dateText } from '../documents/pages/values.ts';
import { joined, type PrintedDoctor, type PrintedPatient } from '../documents/people.ts';

type Patient = PrintedPatient & { email?: string | null; additional_insurance?: string | null };

/** The patient's fixed texts, where the caller has them. */
export type RecordTokens = Partial<Record<'currentProblems' | 'chronicTreatments' | 'allergies', string>>;

/** Replaces tokens such as "{patientName}" in a plain text. */
export const fillPrescriptionFreeText = (
  text: string,
  { patient, doctor }: { patient: Patient; doctor: PrintedDoctor },
  record: RecordTokens = {},
): string =>
  fill(text, {
    ...patientPlaceholderMap(patient),
    doctorDetails: doctor.details,
    currentProblems: '',
    chronicTreatments: '',
    allergies: '',
    ...record,
  });

/**
 * The birth date stands in for the matricule when that is empty, and also when `no_matricule` is
 * set although a number is stored. A sex other than male or female has no entry in its table and
 * gives undefined.
 */
export const patientPlaceholderMap = (patient: Patient) => ({
  patientTitle: patient.title,
  patientName: patient.name,
  patientSurname: patient.surname,
  patientMaidenName: patient.maiden_name,
  patientCountry: patient.country,
  patientCity: patient.city,
  patientHouseNumber: patient.house_number,
  patientPostalCode: patient.postal_code,
  patientPhone: patient.phone,
  patientEmail: patient.email,
  patientInsurance: patient.insurance,
  patientMatricule: (!patient.no_matricule && patient.matricule) || dateText(patient.birth_date),
  patientAdditionalInsurance:
    patient.additional_insurance === 'OTHER' ? 'Autre' : patient.additional_insurance,
  patientBirthDate: dateText(patient.birth_date),
  patientSex: { male: 'Masculin', female: 'Féminin' }[patient.sex ?? ''],
  patientAddress: joined(', ', patient.house_number, patient.address),
  // Stored templates spell it so.
  patientPotalCode: patient.postal_code && formatPostalCode(patient.country, patient.postal_code),
});
