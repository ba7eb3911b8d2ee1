/*
 * Builds the XML deposit of a certificate for the CNS. `certificateDocument` first turns the card
 * into a person with `cardHolder`, then lets the kind's entry in `contents` check the row and
 * return the persons and elements that are its own. It wraps these in the frame that the kinds
 * share. The checks run in that call and refuse by throwing, so a caller learns that a certificate
 * can't be sent before it needs an identifier. The returned `write` only fills in the identifier
 * and the namespaces.
 */
import { isAccidentNumber } from '#shared/billing/accident.ts';
import { type CertificateKind, certificateKinds } from '#shared/cns/certificates.ts';
import { findCountry } from '#shared/countries.ts';
import { localDay } from '#shared/dates.ts';
import { patientTypeOf } from '#shared/documents/kinds/certFamiliales/layout.ts';
import type { RowOf } from '#shared/documents/pages/row-of.ts';
import { dayOf } from '#shared/documents/pages/values.ts';
import { joined, type PrintedDoctor, type PrintedPatient } from '#shared/documents/people.ts';
import { type Content, element, type Xml } from '#shared/xml/write.ts';
import { refuse } from '../../core/refusal.ts';
import { cnsNamespace } from '../exchange/namespaces.ts';
import {
  addressOf,
  destinataireElement,
  doctorContact,
  identityElement,
  lastNameOf,
  type Person,
  patientElement,
  prefixed,
  prestataireElement,
} from './contacts.ts';

/** What sets one kind of certificate apart inside the common frame. */
interface Certified {
  /** Whom the certificate is about, and who takes the leave. */
  patient: Person;
  /**
   * Gives the deposit its `identifiantUnique` and the recipient's name. It is the same person as
   * `patient`, except in certFamiliales, where it is the parent.
   */
  insured: Person;
  /**
   * Left out by certFamiliales, which then gets no `acquitte` element; `false` is a value of its
   * own and is written.
   */
  acquitte?: boolean;
  itt: Content;
  /**
   * Written beside the `itt` element, not inside it.
   */
  after?: Content;
}

/** Checks a certificate, and returns a function that writes its deposit under an identifier. */
export function certificateDocument<Kind extends CertificateKind>(
  kind: Kind,
  row: RowOf<Kind>,
  card: PrintedPatient,
  doctor: PrintedDoctor,
): { write(documentId: string): Xml; warningNoMatricule: boolean } {
  const { type } = certificateKinds[kind];
  // The entries of `contents` spell this prefix out themselves, such as 'dmcmal'. Both must stay
  // equal, or their elements would carry a prefix that `write` doesn't declare.
  const prefix = type.toLowerCase();
  const [own] = prefixed(prefix);
  const [depot, depotIfSet] = prefixed('dpt');
  const { patient, insured, acquitte, itt, after } = contents[kind](row, cardHolder(card));
  // Taken once, so that the certificate and its deposit bear the same day even if `write` is
  // called after midnight. A row without a day of creation is dated today.
  const day = dayOf(row.created_at) || localDay();
  const contact = doctorContact(doctor);
  const content = [
    own('entete', [
      own('identifiantPrescripteur', doctor.code_prestataire),
      identityElement(prefix, patient),
    ]),
    own('itt', [own('dateEtablissement', day), itt]),
    after,
  ];
  // For certFamiliales `identifiantUnique` is written even if the parent has no matricule; the
  // other kinds go through `depotIfSet`.
  const deposit = (documentId: string) => [
    depot('entete', [
      depot('typeDocument', type),
      depot('identifiantExterneDocument', documentId),
      (kind === 'certFamiliales' ? depot : depotIfSet)('identifiantUnique', insured.matricule),
      depot('identifiantPrestataire', doctor.code_prestataire),
      depot('dateEtablissementDocument', day),
      depotIfSet('acquitte', acquitte),
    ]),
    depot(
      'documents',
      depot('document', depot('documentContent', depot(`document_${prefix}`, content)), {
        subtype: 'caisse',
      }),
    ),
  ];
  // The address comes from the card even where the recipient is the parent of the child on the
  // card, since the row has only the parent's name. The card's name stands in for a missing one.
  const contacts = [
    prestataireElement({
      ...contact,
      titre: contact.titre || 'Dr',
      address: { ...contact.address, codePays: 'LU' },
    }),
    destinataireElement(insured.nom || lastNameOf(card), insured.prenom || card.name, addressOf(card)),
    patientElement(patient.nom, patient.prenom),
    element('indicationsSupplementaires', [element('texteLibreMedical'), element('texteLibreVirement')]),
  ];
  // A missing matricule doesn't stop the send, as a birth date can identify the person instead;
  // the caller gets a warning to show.
  return {
    warningNoMatricule: !patient.matricule || !insured.matricule,
    write: (documentId) =>
      element('depotDocumentWrapper', [contacts, element('depotDocument', deposit(documentId))], {
        xmlns: cnsNamespace('/econnector'),
        'xmlns:dpt': cnsNamespace('/depot'),
        [`xmlns:${prefix}`]: cnsNamespace(`/${type}`),
        'xmlns:com': cnsNamespace('/common'),
      }),
  };
}

const contents: { [Kind in CertificateKind]: (row: RowOf<Kind>, holder: Person) => Certified } = {
  certTravail(row, patient) {
    const [always, ifSet] = prefixed('dmcmal');
    const period = periodElement(
      'dmcmal',
      row.start_date_of_work_incapacity,
      row.end_date_of_work_incapacity,
    );
    // One code is enough. If the row has both, only `icd10_code` is written, as `codeDiagnostic`
    // is its fallback below.
    if (!row.diagnosis_code && !row.icd10_code) refuse('cns_certificate_diagnosis');
    if (row.incident_number && !isAccidentNumber(row.incident_number)) refuse('cns_certificate_accident');
    // Guards the date as well: a third-party date left in the row is not sent once the involvement
    // is unticked. `numeroCas` depends on `cas` in the same way.
    const isThirdParty = !!row.third_party_involvement;
    return {
      patient,
      insured: patient,
      acquitte: false,
      itt: [
        period,
        always('sortieAutorisee', !!row.authorized_leave),
        always('hospitalisation', !!row.hospitalization),
        ifSet('accident', [
          ifSet('dateAccident', dayOf(row.incident_date)),
          ifSet('numeroAccident', row.incident_number),
        ]),
      ],
      after: always('infosCns', [
        ifSet('codeIcd10', row.icd10_code) ?? always('codeDiagnostic', row.diagnosis_code),
        ifSet('dateFaitTiers', isThirdParty ? dayOf(row.third_party_incident_date) : null),
        always('faitDeTiers', isThirdParty),
        ifSet('numeroCas', row.cas ? row.cas_number : null),
      ]),
    };
  },

  certFamiliales(row, holder) {
    const [always] = prefixed('dmcrf');
    const period = periodElement('dmcrf', row.start_date_of_incapacity, row.end_date_of_incapacity);
    const isChild = patientTypeOf(row) === 'minor';
    // The card shows one of the two persons, and the row's columns describe the other. With a
    // child's card this is 'parent', so `parent_patient_matricule` and `parent_birth_date` are
    // read.
    const role = isChild ? 'parent' : 'minor';
    const other: Person = {
      matricule: String(row[`${role}_patient_matricule`] ?? ''),
      birthDate: dayOf(row[`${role}_birth_date`]),
      nom: joined(' ', row[`${role}_patient_last_name`], isChild ? row.parent_patient_maiden_name : null),
      prenom: row[`${role}_patient_first_name`]?.trim(),
    };
    // The same rule as for the card: a matricule or a birth date must identify the person.
    if (!other.matricule && !other.birthDate)
      refuse(isChild ? 'cns_certificate_parent' : 'cns_certificate_child');
    const [child, parent] = isChild ? [holder, other] : [other, holder];
    // Used only if the parent has no matricule.
    const names = [
      always('dateNaissanceParent', parent.birthDate),
      always('nomParent', parent.nom),
      always('prenomParent', parent.prenom),
    ];
    return {
      patient: child,
      insured: parent,
      itt: [
        always(
          'parent',
          parent.matricule ? always('matriculeParent', parent.matricule) : always('identifiantParent', names),
        ),
        period,
        always('prorogation', !!row.extension),
        always('hospitalisation', !!row.hospitalization),
      ],
    };
  },

  certMaternite: (row, patient) => ({
    patient,
    insured: patient,
    acquitte: true,
    itt: element('dmcmat:datePresumee', dayOf(row.estimated_due_date) || refuse('cns_certificate_due_date')),
  }),
};

function cardHolder(card: PrintedPatient): Person {
  // A card marked `no_matricule` gives an empty matricule even if a number stands on it. Without
  // the mark, the number is required.
  const matricule = card.no_matricule ? '' : String(card.matricule || refuse('cns_certificate_matricule'));
  const birthDate = dayOf(card.birth_date);
  if (!matricule && !birthDate) refuse('cns_certificate_birth_date');
  // A blank country passes; one that is filled in but can't be found is refused.
  if (card.country?.trim() && !findCountry(card.country))
    refuse('cns_certificate_country', { country: card.country });
  return { matricule, birthDate, nom: lastNameOf(card), prenom: card.name };
}

function periodElement(prefix: string, from: string | null, until: string | null): Xml {
  const [always] = prefixed(prefix);
  const [start, end] = [dayOf(from), dayOf(until)];
  if (!start || !end) refuse('cns_certificate_dates');
  // The days compare as text, which is also their order in time. From 2025-03-04 until 2025-03-03
  // is refused, while until 2025-03-04 is a leave of one day.
  if (end < start) refuse('cns_certificate_period');
  return always('periode', [always('dateDebut', start), always('dateFin', end)]);
}
