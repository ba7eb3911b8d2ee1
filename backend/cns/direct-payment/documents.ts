/*
 * Turns a direct payment's requests into the XML bodies of its three exchanges: simulation,
 * contestation and validation. The variant picks the shape. "soap-v1" has its own element names,
 * while the others share the V2 names, of which "soap-v2" carries the most fields. A simulation
 * maps its acts through one line builder per version, and both take the price from `amountOf`.
 * Nothing is sent or stored here: the callers hand the returned tree to the exchange.
 */
import { randomUUID } from 'node:crypto';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { typedTime } from '#shared/dates.ts';
import { cents, euros } from '#shared/money.ts';
import { element, optional, type Xml } from '#shared/xml/write.ts';
import { cnsNamespace, SCHEMA_INSTANCE } from '../exchange/namespaces.ts';
import type { Contestation, SimulationRequest, Validation } from './inputs.ts';

/** What only the V2 document of the own SOAP client carries of a line. */
const prescriptionFields = [
  'identifiantAutorisation',
  'numeroAutorisation',
  'identifiantPrescripteur',
  'identifiantOrdonnance',
  'numeroOrdonnance',
  'dateOrdonnance',
] as const;

/** Other programs can give more of a line than our screens do. */
type OtherField = 'dateEndOfService' | 'lieuDePrestation' | 'prefix' | 'suffix' | 'numeroAppareil';
/**
 * The extra fields are optional strings, so a plain `CnsCodeLine` can be passed without them.
 */
type Line = CnsCodeLine & Partial<Record<OtherField | (typeof prescriptionFields)[number], string>>;

/**
 * With "xmlns" as `attribute`, the CNS namespace becomes the default one, which elements written
 * without the "cns:" prefix need.
 */
const namespaces = (path: string, attribute = 'xmlns:cns') => ({
  [attribute]: cnsNamespace(path),
  'xmlns:com': cnsNamespace('/commonTypes'),
});

/** `day` is the memoire's date, and that of the lines without one. */
export function simulationDocument(
  variant: PidVariant,
  request: SimulationRequest,
  providerCode: string,
  day: string,
): Xml {
  // These three parts are the same in both versions, so they are built before the versions part
  // ways.
  const provider = element('cns:identifiantFacturier', providerCode);
  const matricule = element('cns:matricule', request.matricule);
  const justification = optional(
    'cns:justificationMedical',
    optional('cns:codeJustificationMedical', request.codeJustificationMedical),
  );
  // V1 names the memoire's identifier and date differently from V2 and has no number, currency or
  // further information. The identifier is drawn anew on each call, so two documents for one
  // request differ.
  if (variant === 'soap-v1') {
    const memoire = [
      provider,
      matricule,
      element('cns:idMemoireHonoraire', randomUUID()),
      justification,
      element('cns:dateEtablissementMemoireHonoraire', day),
      element(
        'cns:Lignes',
        request.codesCNS.map((line) => lineV1(line, day)),
      ),
    ];
    return element('cns:simulationMedecin', element('cns:UTA', memoire), namespaces(''));
  }
  // The eConnector takes a shorter form of the same document.
  const isFull = variant === 'soap-v2';
  // The caller's own number wins over the invoice's. If both are missing, "soap-v2" treats the
  // element as optional, while the eConnector's form writes it regardless.
  const number = request.numeroMemoireHonoraires ?? request.invoiceId;
  const memoire = [
    element('cns:identifiantMemoireHonoraires', randomUUID()),
    (isFull ? optional : element)('cns:numeroMemoireHonoraires', number),
    provider,
    matricule,
    isFull ? justification : null,
    element('cns:dateEtablissementMemoireHonoraires', day),
    isFull ? optional('cns:complementInformation', request.complementInformation) : null,
    element(
      'cns:Lignes',
      request.codesCNS.map((line) => lineV2(line, providerCode, day, isFull)),
    ),
    element('cns:devise', (isFull && request.devise) || 'EUR'),
  ];
  return element('cns:simulationMedecin', element('cns:UTA', memoire), namespaces('/pid/v2/simulation'));
}

/**
 * `||` rather than `??` lets an empty date fall back to the memoire's day too.
 */
function lineV1(line: Line, day: string): Xml {
  // Anything but "ambulatoire" counts as a hospital stay here, even a missing value. The check of
  // `line.typeSeance` where `session` is used keeps a line without a type from being sent as one.
  const session = line.typeSeance === 'ambulatoire' ? 'AMBULATOIRE' : 'HOSPITALISATION_STATIONNAIRE';
  return element('cns:LigneUTA', [
    element('cns:identifiantExternePrestation', line.uuid),
    element('cns:dateDebutPrestation', line.dateOfService || day),
    element('cns:acte', [
      element('com:codeActe', line.code),
      line.suffixes.map((suffix) => optional('com:complementActe', suffix)),
      element('com:nombre', line.number),
    ]),
    optional('cns:montant', amountOf(line)),
    element('cns:lieuDePrestation', '01'),
    optional('cns:dent', line.dent),
    optional('cns:numeroSeance', line.numeroSeance),
    optional('cns:typeSeance', line.typeSeance && session),
  ]);
}

/**
 * `isFull` adds what other programs may give: the place under its other name, an end date and the
 * prescription. Without it, those values are ignored even if the line has them.
 */
function lineV2(line: Line, providerCode: string, day: string, isFull: boolean): Xml {
  // A line without dates on a memoire of 2024-03-05 starts and ends on 2024-03-05, as the end
  // falls back to this start.
  const start = line.dateOfService || day;
  // If all entries of the list are empty, the single `suffix` stands in: ['', ''] with the suffix
  // "X" gives ['X'].
  const suffixes = line.suffixes.some(Boolean) ? line.suffixes : [line.suffix];
  // A session number is passed on only from 2 upwards. "1" gives null, and so does a missing one,
  // because NaN > 1 is false. A count of 0 or none is sent as 1.
  return element('cns:LigneUTA', [
    element('cns:identifiantExternePrestation', line.uuid),
    optional('cns:numeroSeance', Number(line.numeroSeance) > 1 ? line.numeroSeance : null),
    element('cns:lieuExecution', line.lieuExecution || (isFull && line.lieuDePrestation) || '01'),
    element('cns:identifiantExecutant', line.identifiantExecutant || providerCode),
    element('cns:dateDebutPrestation', start),
    element('cns:dateFinPrestation', (isFull && line.dateEndOfService) || start),
    optional('cns:heure', timeOf(line)),
    element('cns:codeActe', line.code),
    optional('cns:dent', line.dent),
    optional('cns:prefix', line.prefix?.trim()),
    suffixes.map((suffix) => optional('cns:suffix', suffix?.trim())),
    optional('cns:face', line.face),
    element('cns:nombreActe', line.number || 1),
    optional('cns:montantActe', amountOf(line)),
    optional('cns:numeroAppareil', line.numeroAppareil),
    isFull ? prescriptionFields.map((field) => optional(`cns:${field}`, line[field])) : null,
  ]);
}

/**
 * An empty tariff is returned as it is, before any conversion, so that `optional` decides on it in
 * both line builders.
 */
const amountOf = ({ tarif }: Line) => tarif && euros(cents(tarif), '.');

/** What can't be read goes as it is, for the CNS to refuse. */
function timeOf({ timeOfService }: Line): string {
  // A time read as 14:30 is sent as 14:30:00.
  const time = typedTime(timeOfService);
  return time ? `${time}:00` : timeOfService;
}

/**
 * Only V1 prefixes its elements. It also has no place for the free text, which is therefore
 * dropped for that variant.
 */
export function contestationDocument(variant: PidVariant, contestation: Contestation): Xml {
  const isV1 = variant === 'soap-v1';
  const prefix = isV1 ? 'cns:' : '';
  const content = [
    element(`${prefix}identifiantReponseSimulation`, contestation.idReponseSimulation),
    element(`${prefix}contestationAnomalie`, [
      element(`${prefix}identifiantAnomalie`, contestation.identifiantAnomalie),
      element(`${prefix}codeContestation`, contestation.codeContestation),
      isV1 ? null : element('contestationTexteLibre', contestation.textContestation),
    ]),
  ];
  // The eConnector variants get the default namespace alone, while "soap-v2" also declares the
  // common types.
  const v2 =
    variant === 'soap-v2'
      ? namespaces('/pid/v2/contestation', 'xmlns')
      : { xmlns: cnsNamespace('/pid/v2/contestation') };
  return element(`${prefix}contestationSimulationMedecin`, content, isV1 ? namespaces('') : v2);
}

/**
 * The three indicators are written with `element` in every variant, so a false answer is stated
 * like a true one.
 */
export function validationDocument(variant: PidVariant, validation: Validation): Xml {
  const isV1 = variant === 'soap-v1';
  const prefix = isV1 ? 'cns:' : '';
  const content = [
    element(`${prefix}idReponseSimulation`, validation.idReponseSimulation),
    element(`${prefix}indicateurValidationMedecin`, validation.validationMedecin),
    element(`${prefix}indicateurValidationPersonneProtegee`, validation.validationPersonneProtegee),
    element(
      `${prefix}indicateurAcquittementParticipationPersonnelle`,
      validation.acquittementParticipationPersonnelle,
    ),
  ];
  // Unlike in a contestation, "soap-v2" and the eConnector variants share one set of namespaces
  // here.
  const v2 = { ...namespaces('/pid/v2/paiement', 'xmlns'), 'xmlns:xsi': SCHEMA_INSTANCE };
  return element(`${prefix}paiementMedecin`, content, isV1 ? namespaces('') : v2);
}
