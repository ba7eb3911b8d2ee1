/*
 * Writes a memoire as the XML document of a deposit, in the form that its road expects.
 * `memoireDocument` builds the frame, `memoireContent` spreads the acts over pages with their
 * sums, and `prestation` writes a single act. The road is passed down through them and decides on
 * prefixes, optional elements and fallback values. SOAP gets the bare document, while the two
 * eConnector roads get a wrapper with the contact blocks beside it.
 */
import { type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { valuesOf } from '#shared/billing/line-checks.ts';
import { localDay, parseDateInput, parseMoment, typedTime } from '#shared/dates.ts';
import { type Cents, cents, euros } from '#shared/money.ts';
import { element, optional, type Xml } from '#shared/xml/write.ts';
import { cnsNamespace, SCHEMA_INSTANCE } from '../exchange/namespaces.ts';
import {
  addressOf,
  destinataireElement,
  doctorContact,
  identityElement,
  lastNameOf,
  patientElement,
  prefixed,
  prestataireElement,
} from './contacts.ts';
import type { Memoire } from './memoire.ts';

/**
 * The sums of each page follow from this: 23 acts make pages of 10, 10 and 3.
 */
const LINES_PER_PAGE = 10;

/** How a memoire reaches the CNS. Each way has its own writing of the same content. */
export type Road = 'saas' | 'econnector' | 'soap';

export interface Deposit {
  road: Road;
  documentId: string;
  complementInformation: boolean;
  /** The printed memoire. Through the deployed eConnector, the CNS prints it itself. */
  pdf?: Uint8Array;
}

export function memoireDocument(memoire: Memoire, deposit: Deposit): Xml {
  // The prefixes differ by road but stand for the same three namespaces. The attachment below is
  // written with a fixed `com:`, which is declared only on the roads other than `saas`, so a PDF
  // can go along only on those.
  const [depot, own, common] = deposit.road === 'saas' ? ['dpt', 'mhm', 'cmn'] : ['depot', 'dmmhrb', 'com'];
  const namespaces = {
    'xmlns:xsi': SCHEMA_INSTANCE,
    [`xmlns:${depot}`]: cnsNamespace('/depot'),
    [`xmlns:${own}`]: cnsNamespace('/DMMHRB'),
    [`xmlns:${common}`]: cnsNamespace('/common'),
  };
  const [always, ifSet] = prefixed(depot);
  const attachment =
    deposit.pdf &&
    element('com:attachment', [
      element('com:mimeType', 'application/pdf'),
      element('com:attachmentContent', Buffer.from(deposit.pdf).toString('base64')),
    ]);
  const content = [
    ...memoireContent(memoire, deposit.road),
    optional(`${own}:complementInformation`, deposit.complementInformation ? '009' : null),
  ];
  const body = [
    always('entete', [
      always('typeDocument', 'DMMHRB'),
      always('identifiantExterneDocument', deposit.documentId),
      ifSet('identifiantUnique', memoire.matricule),
      always('identifiantPrestataire', memoire.doctor.code_prestataire),
      always('dateEtablissementDocument', localDay()),
      always('acquitte', memoire.payment.acquitted),
    ]),
    always(
      'documents',
      always(
        'document',
        [
          always('documentContent', always('documentMemoirehonoraires', content)),
          ifSet('attachments', attachment),
        ],
        { subtype: deposit.road === 'saas' ? undefined : 'DMMHRB' },
      ),
    ),
  ];
  // The bare document has no contacts and must declare the namespaces itself.
  if (deposit.road === 'soap') return always('depotDocument', body, namespaces);
  const contacts = deposit.road === 'saas' ? deployedContacts(memoire) : localContacts(memoire);
  // `xmlns` makes the eConnector's namespace the default. The contacts and this `depotDocument`
  // have no prefix and therefore belong to it, while the prefixed elements inside keep their own
  // namespaces.
  return element('depotDocumentWrapper', [contacts, element('depotDocument', body)], {
    xmlns: cnsNamespace('/econnector'),
    ...namespaces,
  });
}

/** An organisation has only a `name`. */
export function recipientContact({ recipient }: Memoire) {
  // With no surname or maiden name, `name` moves to `nom` and `prenom` stays empty. With one,
  // `name` is the first name.
  const nom = lastNameOf(recipient);
  return {
    nom: nom || (recipient.name ?? ''),
    prenom: (nom && recipient.name) || '',
    address: addressOf(recipient),
  };
}

/**
 * Leaves out the recipient if there is no street, so the replacement street of
 * `destinataireElement` doesn't appear on this road.
 */
function deployedContacts(memoire: Memoire) {
  const { nom, prenom, address } = recipientContact(memoire);
  return [
    prestataireElement(doctorContact(memoire.doctor)),
    address.rue ? destinataireElement(nom, prenom, address) : null,
    patientElement(lastNameOf(memoire.patient), memoire.patient.name),
    optional('indicationsSupplementaires', [
      optional('texteLibreMedical', memoire.details.medicalText),
      optional('texteLibreVirement', memoire.transferText),
    ]),
  ];
}

/**
 * Addresses the memoire to the patient, whoever its recipient is. The title falls back to "Dr",
 * and both overrides must follow the spread to take effect.
 */
function localContacts({ doctor, patient, invoice, bankDetails }: Memoire) {
  const transfer = `${bankDetails}. Prière de rappeler la référence ci-après sur l'ordre de virement: No ${invoice.custom_number || invoice.id}`;
  return [
    prestataireElement({ ...doctorContact(doctor), titre: doctor.title || 'Dr', prenom: doctor.name }),
    destinataireElement(lastNameOf(patient), patient.name, addressOf(patient)),
    patientElement(lastNameOf(patient), patient.name),
    element('indicationsSupplementaires', element('texteLibreVirement', transfer)),
  ];
}

function memoireContent(memoire: Memoire, road: Road): Xml[] {
  const { invoice, lines, payment, patient, matricule } = memoire;
  const isDeployed = road === 'saas';
  // On the `saas` road the names have no prefix, so `entete` and `pages` each set a default
  // namespace at the end. Without it they would fall into the wrapper's. The other roads use the
  // prefix that the document's root declares.
  const prefix = isDeployed ? '' : 'dmmhrb';
  const [always] = prefixed(prefix);
  // Null leaves the element out, but an amount of 0 is written.
  const amount = (name: string, value: Cents | null) =>
    value === null ? null : always(name, euros(value, '.'));
  // A memoire without acts still gets one page, which carries the totals.
  const pageCount = Math.max(Math.ceil(lines.length / LINES_PER_PAGE), 1);
  const pages = Array.from({ length: pageCount }, (_, index) => {
    const onPage = lines.slice(index * LINES_PER_PAGE, (index + 1) * LINES_PER_PAGE);
    // The sum of all earlier pages: on the third page, that of the first 20 acts. The first page
    // has nothing to carry, so `saas` omits `report` there while the other roads write it.
    const carried = totalOf(lines.slice(0, index * LINES_PER_PAGE));
    const isLast = index === pageCount - 1;
    // `total` and `aPayer` repeat on each page. The advance payment and the date of payment stand
    // only on the last one, and an advance of 0 is dropped. A paid memoire without a readable
    // payment date gets today's.
    return always('page', [
      onPage.map((line) => prestation(memoire, line, road)),
      always('paiement', [
        amount('sousTotal', totalOf(onPage)),
        amount('report', isDeployed && carried <= 0 ? null : carried),
        amount('total', invoice.total_amount),
        amount('acompteADeduire', (isLast && payment.acompte) || null),
        amount('aPayer', payment.aPayer),
        isLast && payment.acquitted ? always('dateAcquittement', dayOf(payment.paidAt) ?? localDay()) : null,
      ]),
    ]);
  });
  const birthDate = dayOf(patient.birth_date);
  const header = [
    always('idMemoireHonoraires', isDeployed ? memoire.number : invoice.id),
    always('identifiantFacturier', memoire.doctor.code_prestataire),
    identityElement(prefix, { matricule, birthDate, nom: lastNameOf(patient), prenom: patient.name }),
  ];
  const namespace = { xmlns: isDeployed ? cnsNamespace('/DMMHRB') : undefined };
  return [always('entete', header, namespace), always('pages', pages, namespace)];
}

/**
 * Writes one act. Its values may be stored under several names, so the lookups list the
 * alternatives. Missing values are filled from the memoire's details or the doctor mainly for
 * `saas`.
 */
function prestation({ doctor, details, invoice }: Memoire, line: CnsCodeLine, road: Road): Xml {
  const isDeployed = road === 'saas';
  const [always, ifSet] = prefixed(isDeployed ? '' : 'dmmhrb');
  const first = (...names: string[]) => valuesOf(line, ...names)[0];
  // Writes one element for each value found, all under `name`, even those stored under another of
  // the `names`.
  const each = (name: string, ...names: string[]) =>
    valuesOf(line, ...names, name).map((value) => always(name, value));
  // The fallback counts only for `saas`; elsewhere a value that the act lacks is left out.
  const own = (name: string, fallback?: string) => ifSet(name, first(name) ?? (isDeployed ? fallback : null));
  // The local eConnector's schema is the shortest.
  const full = <Part>(part: Part) => (road === 'econnector' ? null : part);
  // Without a readable time the text is empty and `heure` is left out. Otherwise the seconds are
  // added: "09:30" becomes "09:30:00".
  const time = typedTime(first('timeOfService', 'heure', 'heurePrestation') ?? '');
  // `saas` gets a session number only from 2 upwards. The negated comparison also covers a missing
  // or unreadable number, because NaN > 1 is false. Further down, a quantity that is missing,
  // unreadable or 0 is written as 1, and an act without a usable date takes the invoice's day,
  // then today.
  return always('prestation', [
    ifSet('numeroSeance', isDeployed && !(Number(line.numeroSeance) > 1) ? null : line.numeroSeance),
    always('lieuExecution', line.lieuExecution || '01'),
    full(own('etablissementHospitalier')),
    ifSet(
      'codeExecutant',
      first('identifiantExecutant', 'codeExecutant') ?? (isDeployed ? doctor.code_prestataire : null),
    ),
    always('periode', [
      always('dateDebut', dayOf(line.dateOfService) ?? dayOf(invoice.created_at) ?? localDay()),
      full(ifSet('dateFin', dayOf(first('dateOfServiceEnd', 'dateFinPrestation', 'dateEndService')))),
      full(ifSet('heure', time && `${time}:00`)),
    ]),
    always('codeActe', line.code),
    full(ifSet('libelle', first('libelle', 'description', 'desc'))),
    each('dent'),
    full([each('prefix', 'prefixes'), each('suffix', 'suffixes')]),
    each('face'),
    always('nombreActe', Number(line.number) || 1),
    always('montantActe', euros(cents(line.tarif), '.')),
    full([
      own('identifiantAutorisation'),
      own('numeroAutorisation', details.numeroAutorisation),
      own('identifiantPrescripteur', details.identifiantPrescripteur),
      own('identifiantOrdonnance'),
      own('numeroOrdonnance', details.numeroOrdonnance),
      ifSet('dateOrdonnance', dayOf(first('dateOrdonnance')) ?? (isDeployed ? details.dateOrdonnance : null)),
    ]),
  ]);
}

/**
 * Tries the text as a moment first and reduces it to its local day. Only if that fails is it read
 * as a typed date.
 */
function dayOf(text: string | null | undefined): string | null {
  const moment = parseMoment(text);
  return moment ? localDay(moment) : parseDateInput(text ?? '');
}
