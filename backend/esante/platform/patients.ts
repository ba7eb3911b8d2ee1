/*
 * Writes the requests about a patient and his record, and reads what the platform answers. A
 * search gives the persons found, a second request turns a matricule into the record's id, and a
 * third asks for the access rights to a record by its id. The readers take the parsed SOAP answer
 * and find their elements in it by name. Finding no person is a valid, empty result, but a missing
 * record id or missing rights are refused.
 */
import { cxOf, MATRICULE_OID, normalizeDspId, patientPartOf } from '#shared/esante/dsp-id.ts';
import { isObject } from '#shared/json.ts';
import {
  childrenOf,
  findElement,
  findElements,
  findText,
  toData,
  type XmlElement,
} from '#shared/xml/read.ts';
import { element, type Xml } from '#shared/xml/write.ts';
import { refuse } from '../../core/refusal.ts';

const NAMESPACE = { 'xmlns:urn': 'urn:com:sqli:sante:habilitation' };

/**
 * This list drives the type, the reading and the set of known names. A name added here moves from
 * `additionalFields` to a field of its own.
 */
const fields = [
  'matchRate',
  'familyNameBR',
  'familyNameSP',
  'givenName',
  'birthDate',
  'sex',
  'ehrState',
  'other',
] as const;

/** One person of the platform's index. */
export type DspPatientMatch = Record<(typeof fields)[number], string> & {
  /**
   * The whole id in its normalized form, from which `dspId` is cut.
   */
  id: string;
  /** The patient part of the id. */
  dspId: string;
  addresses: string[];
  additionalFields: Record<string, string[]>;
};

export interface PatientSearch {
  matricule: string;
  lastname: string;
  firstname: string;
  birthDate: string;
}

export function buildPdqRequest({ matricule, lastname, firstname, birthDate }: PatientSearch): Xml {
  // A matricule decides alone: the names and the birth date are then not sent, even if they are
  // filled.
  const content = matricule
    ? element(
        'parameters',
        element('entry', [element('key', 'id'), element('value', cxOf(matricule, MATRICULE_OID))]),
      )
    : [
        element('familyName', lastname),
        element('givenName', firstname),
        element('birthDate', birthDate),
        element('parameters'),
      ];
  return element('urn:PatientDemographicsQueryRequest', content, NAMESPACE);
}

export const buildEhrStatusRequest = (matricule: string): Xml =>
  element('urn:GetEhrStatusRequest', element('id', cxOf(matricule, MATRICULE_OID)), NAMESPACE);

/**
 * Takes the record's id as it is given, unlike the requests above, which build an id from the
 * matricule.
 */
export const buildAccessRightsRequest = (dspId: string): Xml =>
  element('urn:CheckAccessRightsEhrRequest', element('id', dspId), NAMESPACE);

export function readPatients(root: XmlElement): DspPatientMatch[] {
  return findElements(root, 'patient').map((patient) => {
    const id = normalizeDspId(findText(patient, 'id'));
    const known = new Set<string>(['id', 'address', 'addresses', ...fields]);
    const additionalFields: Record<string, string[]> = {};
    for (const child of childrenOf(patient)) {
      const [name, text] = [child.localName!, child.textContent?.trim()];
      // The same element may occur several times, so texts are collected: two `phone` children "1"
      // and "2" give phone: ['1', '2']. Empty ones are skipped.
      if (text && !known.has(name)) additionalFields[name] = [...(additionalFields[name] ?? []), text];
    }
    return {
      id,
      dspId: patientPartOf(id),
      ...(Object.fromEntries(fields.map((name) => [name, findText(patient, name) ?? ''])) as Record<
        (typeof fields)[number],
        string
      >),
      addresses: findElements(patient, 'address')
        .map((address) => address.textContent?.trim().replace(/\s+/g, ' ') ?? '')
        .filter(Boolean),
      additionalFields,
    };
  });
}

export function readRecordId(root: XmlElement): string {
  const record = findElement(root, 'ehr');
  const id = normalizeDspId(record && findText(record, 'id'));
  // Callers can rely on an id that isn't empty.
  return id || refuse('esante_failed', { text: 'DSP ID not found in EHR response' });
}

export function readAccessRights(root: XmlElement): Record<string, unknown> {
  // The payload may be the root itself or stand directly in the SOAP body. Its name is compared
  // without regard to case.
  const answer = [root, ...findElements(root, 'Body').flatMap((body) => childrenOf(body))].find(
    ({ localName }) => localName?.toLowerCase() === 'checkaccessrightsehrresponse',
  );
  if (!answer)
    return refuse('esante_failed', {
      text: 'CheckAccessRights response payload was not found in SOAP response',
    });
  const data = toData(answer);
  // An element without content may give no object, and that must not pass for an answer about
  // rights.
  return isObject(data)
    ? data
    : refuse('esante_failed', { text: 'CheckAccessRights response payload is empty' });
}
