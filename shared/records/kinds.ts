/** How one kind of record document is stored and named. The spellings are irregular, so none is derived. */
export interface RecordKind {
  /**
   * Not unique among the kinds: `prescriptions` and `letters` share the table, route and member
   * `texts`, so a table name alone doesn't tell which of the two a row is. `authorKey` builds on
   * the table and not on the kind, so row 12 of either gives "texts:12", which stays unambiguous
   * because both draw their ids from the same table. The name can't be worked out from the kind's
   * key either: `medications` is stored in `medications_list`, and `demandes` in
   * `demandes_anapath_dermato`.
   */
  table: string;
  /** The first word of its HTTP routes. */
  route: string;
  /** The middle of its operations' names, as in `add-STEM-by-patient-id`. A kind with its own storage has none. */
  stem?: string;
  /** The member of the aggregated patient history that lists it. */
  member: string;
  /** A column per field, the form's whole state in `data_json`, or tables and operations of its own. */
  storage: 'columns' | 'json' | 'own';
  /** The CNS's code of the printed form. */
  formCode?: string;
  /** It can be transmitted to the CNS: its table has the transmission columns, and a sent row is frozen. */
  isSentToCns?: true;
  /** It is dated when it is added, and keeps that date and its type for good. */
  isStamped?: true;
  /** It is never offered as an attachment, nor exported with the record. */
  isUnlisted?: true;
  /** Printed before the row's id in the prescription number. */
  numberPrefix?: string;
  /** The translation key of its category in the history. */
  labelKey: string;
  /** The French title of a document that has none of its own. */
  title: string;
}

/** Every kind of document that a practitioner fills in for a patient, in the order of the attachment lists. */
export const recordKinds = {
  medications: {
    table: 'medications_list',
    route: 'medications-list',
    member: 'medicationsList',
    storage: 'own',
    formCode: 'DMOPDSL01',
    labelKey: 'historyColumn.medications',
    title: 'Ordonnance — Médicaments',
  },
  analyses: {
    table: 'analyses_list',
    route: 'analyses-list',
    member: 'analysesList',
    storage: 'own',
    formCode: 'DMOLAB01',
    labelKey: 'historyColumn.analyses',
    title: 'Ordonnance — Analyses',
  },
  prescriptions: {
    table: 'texts',
    route: 'texts',
    member: 'texts',
    storage: 'own',
    formCode: 'DMOPDSL01',
    labelKey: 'historyColumn.medicalPrescription',
    title: 'Prescription',
  },
  letters: {
    table: 'texts',
    route: 'texts',
    member: 'texts',
    storage: 'own',
    labelKey: 'historyColumn.letters',
    title: 'Lettre',
  },
  imagerie: {
    table: 'imagerie_medicale',
    route: 'imagerie-medicales',
    stem: 'imagerie-medicale',
    member: 'imagerieMedicales',
    storage: 'columns',
    labelKey: 'historyColumn.medicalImaging',
    title: 'Imagerie médicale',
  },
  kine: {
    table: 'ordonnance_kinesitherapie',
    route: 'kinesitherapies',
    stem: 'kinesitherapie',
    member: 'kinesitherapies',
    storage: 'columns',
    formCode: 'DMOKIN01',
    numberPrefix: 'KI',
    labelKey: 'historyColumn.kinesitherapy',
    title: 'Kinésithérapie',
  },
  compression: {
    table: 'ordonnance_compression_stocking',
    route: 'compressions',
    stem: 'compression',
    member: 'compressions',
    storage: 'columns',
    formCode: 'DMOVC01',
    numberPrefix: 'VE',
    labelKey: 'historyColumn.compressionClothing',
    title: 'Vêtements de compression',
  },
  aidesVisuelles: {
    table: 'ordonnance_aides_visuelles',
    route: 'aides-visuelles',
    stem: 'aides-visuelles',
    member: 'aidesVisuelles',
    storage: 'columns',
    formCode: 'DMOLUN01',
    numberPrefix: 'AV',
    labelKey: 'historyColumn.aidesVisuelles',
    title: 'Aides visuelles',
  },
  sageFemme: {
    table: 'ordonnance_sage_femme',
    route: 'sage-femmes',
    stem: 'sage-femme',
    member: 'sageFemmes',
    storage: 'columns',
    formCode: 'DMOSAF01',
    numberPrefix: 'SF',
    labelKey: 'historyColumn.sageFemmes',
    title: 'Sage-femme',
  },
  psycho: {
    table: 'ordonnance_psychomotricite',
    route: 'psychomotricites',
    stem: 'psychomotricite',
    member: 'psychomotricites',
    storage: 'columns',
    formCode: 'DMOREE01',
    numberPrefix: 'PM',
    labelKey: 'historyColumn.psychomotricites',
    title: 'Psychomotricité',
  },
  ortho: {
    table: 'ordonnance_orthophonie',
    route: 'orthophonies',
    stem: 'orthophonie',
    member: 'orthophonies',
    storage: 'columns',
    formCode: 'DMOORT01',
    numberPrefix: 'OR',
    labelKey: 'historyColumn.orthophonies',
    title: 'Orthophonie',
  },
  dietetique: {
    table: 'ordonnance_dietetique',
    route: 'dietetiques',
    stem: 'dietetique',
    member: 'dietetiques',
    storage: 'columns',
    formCode: 'DMODIE01',
    numberPrefix: 'DI',
    labelKey: 'historyColumn.dietetiques',
    title: 'Diététique',
  },
  psychotherapie: {
    table: 'ordonnance_psychotherapie',
    route: 'psychotherapies',
    stem: 'psychotherapie',
    member: 'psychotherapies',
    storage: 'columns',
    formCode: 'DMOPTH01',
    numberPrefix: 'PT',
    labelKey: 'historyColumn.psychotherapies',
    title: 'Psychothérapie',
  },
  soinsInfirmiers: {
    table: 'ordonnance_soins_infirmiers',
    route: 'soins-infirmiers',
    stem: 'soins-infirmiers',
    member: 'soinsInfirmiers',
    storage: 'columns',
    formCode: 'DMOINF01',
    numberPrefix: 'IN',
    labelKey: 'historyColumn.soinsInfirmiers',
    title: 'Soins infirmiers',
  },
  rapportR1: {
    table: 'ordonnance_rapport_r1',
    route: 'rapport-r1',
    stem: 'rapport-r1',
    member: 'rapportsR1',
    storage: 'columns',
    numberPrefix: 'RA',
    labelKey: 'historyColumn.rapportsR1',
    title: 'Demande de rapport R1',
  },
  demandes: {
    table: 'demandes_anapath_dermato',
    route: 'demandes-anapath-dermato',
    stem: 'demande-anapath-dermato',
    member: 'demandesAnapathDermato',
    storage: 'columns',
    labelKey: 'historyColumn.demandesAnapathDermato',
    title: 'Demande anapath — dermatologie',
  },
  demandesAnapathGeneral: {
    table: 'demandes_anapath_general',
    route: 'demandes-anapath-general',
    stem: 'demande-anapath-general',
    member: 'demandesAnapathGeneral',
    storage: 'json',
    labelKey: 'historyColumn.demandesAnapathGeneral',
    title: 'Demande anapath — général',
  },
  demandesCytoGyneco: {
    table: 'demandes_cyto_gyneco',
    route: 'demandes-cyto-gyneco',
    stem: 'demande-cyto-gyneco',
    member: 'demandesCytoGyneco',
    storage: 'json',
    labelKey: 'historyColumn.demandesCytoGyneco',
    title: 'Demande cytologie gynécologique',
  },
  demandesGenetique: {
    table: 'demandes_genetique',
    route: 'demandes-genetique',
    stem: 'demande-genetique',
    member: 'demandesGenetique',
    storage: 'json',
    labelKey: 'historyColumn.demandesGenetique',
    title: 'Demande de génétique constitutionnelle',
  },
  demandesRitalinInitiale: {
    table: 'demandes_ritalin_initiale',
    route: 'demandes-ritalin-initiale',
    stem: 'demande-ritalin-initiale',
    member: 'demandesRitalinInitiale',
    storage: 'json',
    labelKey: 'historyColumn.demandesRitalinInitiale',
    title: 'Demande stimulants TDAH',
  },
  demandesProtocolesCns: {
    table: 'demandes_protocoles_cns',
    route: 'demandes-protocoles-cns',
    stem: 'demande-protocole-cns',
    member: 'demandesProtocolesCns',
    storage: 'json',
    labelKey: 'historyColumn.demandesProtocolesCns',
    title: 'Demande de prise en charge',
  },
  demandesAssuranceDependance: {
    table: 'demandes_assurance_dependance',
    route: 'demandes-assurance-dependance',
    stem: 'demande-assurance-dependance',
    member: 'demandesAssuranceDependance',
    storage: 'json',
    labelKey: 'historyColumn.demandesAssuranceDependance',
    title: 'Assurance dépendance — rapport R20',
  },
  demandesTransfertEtranger: {
    table: 'demandes_transfert_etranger',
    route: 'demandes-transfert-etranger',
    stem: 'demande-transfert-etranger',
    member: 'demandesTransfertEtranger',
    storage: 'json',
    formCode: 'DMOTAE01',
    numberPrefix: 'TR',
    labelKey: 'historyColumn.demandesTransfertEtranger',
    title: 'Transfert à l’étranger — autorisation préalable',
  },
  demandesAdapto: {
    table: 'demandes_adapto',
    route: 'demandes-adapto',
    stem: 'demande-adapto',
    member: 'demandesAdapto',
    storage: 'json',
    labelKey: 'historyColumn.demandesAdapto',
    title: 'Demande d’une carte ADAPTO',
  },
  certScolaire: {
    table: 'certificates_scolare',
    route: 'certificates-scolare',
    stem: 'certificate-scolare',
    member: 'certificatesScolare',
    storage: 'columns',
    labelKey: 'historyColumn.schoolCertificates',
    title: 'Certificat scolaire',
  },
  certTravail: {
    table: 'certificates_travail',
    route: 'certificates-travail',
    stem: 'certificate-travail',
    member: 'certificatesTravail',
    storage: 'columns',
    formCode: 'DMCMAL01',
    isSentToCns: true,
    labelKey: 'historyColumn.workCertificates',
    title: 'Certificat d’incapacité de travail',
  },
  certFamiliales: {
    table: 'certificates_familiales',
    route: 'certificates-familiales',
    stem: 'certificate-familiales',
    member: 'certificatesFamiliales',
    storage: 'columns',
    formCode: 'DMCRF01',
    isSentToCns: true,
    labelKey: 'historyColumn.familyLeaveCertificates',
    title: 'Certificat de congé familial',
  },
  certMaternite: {
    table: 'certificates_maternite',
    route: 'certificates-maternite',
    stem: 'certificate-maternite',
    member: 'certificatesMaternite',
    storage: 'columns',
    formCode: 'DMCMAT01',
    isSentToCns: true,
    labelKey: 'historyColumn.maternityCertificates',
    title: 'Certificat de congé de maternité',
  },
  certPresence: {
    table: 'certificates_presence',
    route: 'certificates-presence',
    stem: 'certificate-presence',
    member: 'certificatesPresence',
    storage: 'columns',
    labelKey: 'historyColumn.presenceCertificates',
    title: 'Attestation de présence',
  },
  certDriving: {
    table: 'certificates_driving_license',
    route: 'certificates-driving-license',
    stem: 'certificate-driving-license',
    member: 'certificatesDrivingLicense',
    storage: 'columns',
    labelKey: 'historyColumn.drivingLicenseCertificates',
    title: 'Certificat de permis de conduire',
  },
  certForeigner: {
    table: 'certificates_foreigner_medical',
    route: 'certificates-foreigner-medical',
    stem: 'certificate-foreigner-medical',
    member: 'certificatesForeignerMedical',
    storage: 'columns',
    labelKey: 'historyColumn.foreignerMedicalCertificates',
    title: 'Certificat de contrôle médical des étrangers',
  },
  certArmee: {
    table: 'certificates_armee',
    route: 'certificates-armee',
    stem: 'certificate-armee',
    member: 'certificatesArmee',
    storage: 'columns',
    labelKey: 'historyColumn.armeeCertificates',
    title: 'Certificat d’aptitude au test militaire (Armée)',
  },
  certCureMondorf: {
    table: 'certificates_cure_mondorf',
    route: 'certificates-cure-mondorf',
    stem: 'certificate-cure-mondorf',
    member: 'certificatesCureMondorf',
    storage: 'json',
    labelKey: 'historyColumn.certificatesCureMondorf',
    title: 'Certificat de transfert — cure thermale à Mondorf',
  },
  certSchengen: {
    table: 'certificates_schengen',
    route: 'certificates-schengen',
    stem: 'certificate-schengen',
    member: 'certificatesSchengen',
    storage: 'json',
    labelKey: 'historyColumn.schengenCertificates',
    title: 'Certificat Schengen — transport de stupéfiants/psychotropes',
  },
  demandesCarteStationnement: {
    table: 'demandes_carte_stationnement',
    route: 'demandes-carte-stationnement',
    stem: 'demande-carte-stationnement',
    member: 'demandesCarteStationnement',
    storage: 'json',
    labelKey: 'historyColumn.demandesCarteStationnement',
    title: 'Carte de stationnement (personnes handicapées)',
  },
  demandesRepriseProgressive: {
    table: 'demandes_reprise_progressive',
    route: 'demandes-reprise-progressive',
    stem: 'demande-reprise-progressive',
    member: 'demandesRepriseProgressive',
    storage: 'json',
    labelKey: 'historyColumn.demandesRepriseProgressive',
    title: 'Demande de reprise progressive du travail pour raisons thérapeutiques',
  },
  declarationsSoinsPalliatifs: {
    table: 'declarations_soins_palliatifs',
    route: 'declarations-soins-palliatifs',
    stem: 'declaration-soins-palliatifs',
    member: 'declarationsSoinsPalliatifs',
    storage: 'json',
    labelKey: 'historyColumn.declarationsSoinsPalliatifs',
    title: 'Déclaration de soins palliatifs',
  },
  pai: {
    table: 'pai_forms',
    route: 'pai-forms',
    stem: 'pai-form',
    member: 'paiForms',
    storage: 'json',
    isStamped: true,
    isUnlisted: true,
    labelKey: 'headerPatientMenu.paiForms',
    title: 'Projet d’accueil individualisé',
  },
} as const satisfies Record<string, RecordKind>;

/**
 * A union of the literal keys, which exists because `recordKinds` is checked with `satisfies`:
 * annotated as `Record<string, RecordKind>`, it would widen to plain `string`. A new entry joins
 * the union by itself, and its `member` literal becomes a required list of `HistoryMembers`,
 * unless that type excludes it to give it a row type of its own. `pai` belongs to the union
 * although it is unlisted, while `perio` doesn't, since it stands in `unlistedRecordKinds`.
 * Optional fields such as `formCode` are missing from the types of entries without them, so code
 * that reads them across kinds must widen to `RecordKind` first, as `listedKinds` does.
 */
export type RecordDocumentKind = keyof typeof recordKinds;

/**
 * Narrows a plain string so that it can index `recordKinds`. It looks at own keys only: with `in`,
 * inherited names such as "constructor" would pass, and the entry found would have no table or
 * title. The match is exact, so "letters" passes and "Letters" doesn't. The document groups
 * "files", "invoices" and "devis" give false, as does "perio", so a caller that handles those must
 * do so apart from this check. "pai" gives true, which means that passing the check doesn't make a
 * kind fit for attachment lists; `listedKinds` decides that.
 */
export const isRecordDocumentKind = (kind: string): kind is RecordDocumentKind =>
  Object.hasOwn(recordKinds, kind);

/** Names a stored document among the `authors` of a patient's history. */
export const authorKey = (table: string, id: number): string => `${table}:${id}`;

/** The kinds that attachment lists and the record's export offer. */
export const listedKinds = Object.entries<RecordKind>(recordKinds).flatMap(([kind, { isUnlisted }]) =>
  isUnlisted ? [] : kind,
);

/** Stored and listed like the kinds above, but never offered as attachments. */
export const unlistedRecordKinds = {
  perio: {
    table: 'perio_exams',
    route: 'perio-exams',
    stem: 'perio-exam',
    member: 'perioExams',
    storage: 'own',
  },
} as const satisfies Record<string, Omit<RecordKind, 'labelKey' | 'title'>>;
