import type { DspPatientData } from '#shared/esante/submission.ts';
import { refuse } from '../core/refusal.ts';
import { exchange } from './platform/exchange.ts';
import type { Access } from './platform/kept-session.ts';
import {
  buildEhrStatusRequest,
  buildPdqRequest,
  type DspPatientMatch,
  type PatientSearch,
} from './platform/patients.ts';
import { withDoctor } from './platform/session.ts';

/** Somebody found in the platform's index, and what uploads need to know of him. */
export interface FoundPatient extends DspPatientData {
  match: DspPatientMatch;
}

/** Finds people by matricule, or by name and birth date. Several may answer to one name: the user chooses. */
export async function lookupDspPatient(access: Access, given: PatientSearch): Promise<FoundPatient[]> {
  const { matricule, lastname, firstname, birthDate } = given;
  if (!matricule && !(lastname && firstname && birthDate))
    return refuse('invalid_input', {
      field: 'matricule',
      message: 'Patient identifier or full name with birth date is required',
    });
  return withDoctor(access, async (assertion) => {
    const matches = await exchange('findPatients', assertion, buildPdqRequest(given));
    if (!matches.length) return refuse('esante_patient_not_found');
    const complete = matches.filter(isComplete);
    if (!complete.length) return refuse('esante_patient_incomplete');
    // A matricule leads to one record, whose id only this request tells. People who share one keep their own.
    const recordId =
      matricule &&
      matches.length === 1 &&
      (await exchange('readRecordId', assertion, buildEhrStatusRequest(matricule)));
    return complete.map((match) => ({
      match,
      dspId: recordId || match.id,
      matricule,
      lastname: match.familyNameBR || match.familyNameSP,
      firstname: match.givenName,
      birthDate: match.birthDate,
      gender: match.sex || 'U',
    }));
  });
}

const isComplete = ({ familyNameBR, familyNameSP, givenName, birthDate, id }: DspPatientMatch) =>
  (familyNameBR || familyNameSP) && givenName && birthDate && id;
