/*
 * Turns the doctor's database row into the author data that goes with his eHealth documents, and
 * keeps the fingerprint of the card he has confirmed as his. A row without a health id, surname or
 * first name is refused. The read operation joins the author data with the stored fingerprint, so
 * a caller of readAuthor gets the names and the card that cardSigner compares.
 */
import { filled } from '../core/calls/fields.ts';
import { type Call, operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { readSetting, writeSetting } from '../db/settings.ts';
import { type DoctorRow, getDoctorRow } from '../doctors/doctors.ts';

/** The doctor as the eHealth platform knows him. */
export interface DspAuthorContext {
  ehealthId: string;
  authorLastname: string;
  authorFirstname: string;
  authorSpecialty: string;
  organizationName: string;
  /** The OID under which this program numbers the doctor's documents. */
  applicationOid: string;
}

const GENERAL_MEDICINE = 'P-001';
const CARD = 'esante-card';

export function buildDspAuthorContext(doctor: DoctorRow | null): DspAuthorContext {
  const ehealthId = doctor?.health_id?.trim() || refuse('esante_health_id_missing');
  const [authorLastname, authorFirstname] = [doctor?.surname.trim(), doctor?.name.trim()];
  if (!authorLastname || !authorFirstname) return refuse('esante_name_missing');
  // Trimming and upper-casing come before the pattern test, so " p-012 " gives P-012, while null
  // or "P-12" falls back to P-001.
  const specialty = String(doctor?.specialty_v2 ?? '')
    .trim()
    .toUpperCase();
  return {
    ehealthId,
    authorLastname,
    authorFirstname,
    authorSpecialty: /^P-\d{3}$/.test(specialty) ? specialty : GENERAL_MEDICINE,
    organizationName: doctor?.title_name_surname.trim() || `Dr ${authorLastname} ${authorFirstname}`,
    applicationOid: `1.3.182.3.1.1.${ehealthId.slice(0, 8)}.6.2.1`,
  };
}

const needs = 'patients.profile';

export const authorOperations = {
  'get-esante-author': operation('GET esante/author', {
    needs,
    run: (_, { db }) => ({ ...buildDspAuthorContext(getDoctorRow(db)), card: readSetting(db, CARD) }),
  }),
  /** The card bears another form of the doctor's name, and he has said that it is his. */
  'keep-esante-card': operation('PUT esante/card', {
    needs,
    input: { card: filled },
    run: ({ card }, { db, doctor }) => writeSetting(db, doctor, CARD, card),
  }),
};

/**
 * Goes through the operation, not the builder, so the result includes the card, and Author follows
 * whatever the operation returns.
 */
export const readAuthor = (call: Call) => call.ask(authorOperations['get-esante-author'], {});
export type Author = Awaited<ReturnType<typeof readAuthor>>;
