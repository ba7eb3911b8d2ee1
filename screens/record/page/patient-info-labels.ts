/*
 * Gives each field of the patient's card its heading, as a translation key with the French text.
 * Being a full Record, it won't compile if a field is added to PatientInfoField without a label.
 */
import type { PatientInfoField } from '#shared/records/layout/vocabulary.ts';
import { type Text, text } from '../../data/text.ts';

export const patientInfoLabels: Record<PatientInfoField, Text> = {
  fullName: text('patientInfo.fullName', 'Nom complet'),
  address: text('patientInfo.address', 'Adresse'),
  phone: text('patientInfo.phone', 'Téléphone'),
  additionalPhone: text('patientInfo.additionalPhone', 'Autre téléphone'),
  email: text('patientInfo.email', 'E-mail'),
  insurance: text('patientInfo.insurance', 'Assurance'),
  matricule: text('patientInfo.matricule', 'Matricule'),
  birthDate: text('patientInfo.birthDate', 'Date de naissance'),
  sex: text('patientInfo.sexLabel', 'Sexe'),
};
