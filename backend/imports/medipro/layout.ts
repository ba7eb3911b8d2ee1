/*
 * How MediPro names its files and columns. No real export was at hand: the lines marked "guess" are plain guesses, and
 * the rest is from descriptions. Correct them here; readers, checks and test exports follow.
 */

import { type TableLayout, wordsOf } from '../table-layout.ts';

export type MediproForm = 'xlsx' | 'csv' | 'xml';

interface MediproFile extends TableLayout {
  /** The file in an archive without its ending, where it isn't the table's name. Null if archives have no such file. */
  archive?: string | null;
  /** The file isn't in a folder of workbooks. */
  isArchiveOnly?: true;
  /** Columns in which a zero says something. In the others, "0" and "false" are how MediPro writes nothing. */
  zeros?: string;
}

const people = 'referent referent2'; // guess
const measures = 'TA_sys TA_dia Pouls SpO2 Temperature Taille Poids'; // guess

const layout = {
  patient: {
    keys: 'id_patients',
    columns: `matricule Nom Prenom Nomjf genre sexe date_naissance adresse Numero CP Ville Pays GSM Tel_prive Tel_bureau
      caisse_maladie email FAX Important ANT_chirurgicaux ANT_medicaux ANT_familiaux ${people} rpa_num_declar
      dat_impr_DMR dat_impr_RPA dat_impr_MR02 dat_impr_MR03 Assur_dependance nom_assure prenom_assure matricule_assure
      numero_assure rue_assure cp_assure ville_assure tel_assure dispo_organe dispo_vie dispo_anticipee dispo_autre etat
      profession entreprise lieu_naissance nationalite gr_sanguin Alcool Tabac Date_deces delete Notes`,
  },
  utilisateurs: {
    keys: 'id_users',
    columns: `no_practicien username firstname lastname Numero adresse CP Ville Pays profession telephone fax
      Email`,
  },
  consultation: {
    keys: 'id_consultation PATIENT_ID_ DA_OWNER',
    columns: `ch_date idt_partir_de Plaintes Examen Diagnostic traitement Ex_compl AT_Num AT_Date AT_origine
      Accident_travail AT_reconnu rythme Tour_taille PC Nb_Jrs_Arret Code_Arret Deb_Arret Fin_Arret AT_entreprise
      CIM10_Code ${measures}`,
  },
  certificats: {
    keys: 'id_certificat PATIENT_ID_ DA_OWNER',
    columns: 'TYPE_ID_ date_creation date_document texte_wp texte_var_*',
  },
  lettres: {
    keys: 'id_lettre PATIENT_ID_ DA_OWNER',
    columns: `date_creation date_document description text_lettre2_ text_lettre_ texte_lettre Medecin_Nom MED2_NOM
      MEDECIN_ID_ MED2_ID texte_var_*`,
  },
  prescriptions: {
    archive: null,
    keys: 'id_radiologie PATIENT_ID_ DA_OWNER',
    columns: `service_radio date date_rapport remarque texte libelle mam2_d_11 fournisseur mam_g_1 mam_d_1 mam_g_3 mam_d_3
      mam_g_4`,
  },
  radio: {
    keys: 'id_radiologie PATIENT_ID_ DA_OWNER',
    columns: `service_radio date date_rapport remarque texte libelle mam2_d_11 fournisseur mam_g_1 mam_d_1 mam_g_3 mam_d_3
      mam_g_4`,
  },
  biologie: {
    keys: 'id_biologie PATIENT_ID_ DA_OWNER',
    columns: 'date_creation date_document Remarque titre', // "titre": guess
  },
  cr_specialiste: {
    keys: 'id_specialistes PATIENT_ID_ DA_OWNER',
    columns: 'date date_rapport resume texte medecin_nom medecin_fonction medecin_adresse remarque',
  },
  vaccin: { keys: 'PATIENT_ID_ DA_OWNER', columns: 'date vaccin lot remarque' }, // "lot", "remarque": guess
  allergie: { keys: 'id_allergie PATIENT_ID_ DA_OWNER', columns: 'date_creation Remarque' },
  ttt_chronique: {
    keys: 'id_traitement_chronique PATIENT_ID_ DA_OWNER',
    columns: 'date_creation Traitement_Libre',
  },
  nn_ttt_chron: { keys: 'TRAITEMENT_ID_', columns: 'id_nn nom posologie code_cns' }, // the last three: guess
  facture: {
    keys: 'id_facture PATIENT_ID_ DA_OWNER',
    columns: `num_facture date_facture TYPEFACTURE_ID_ prix_total reste_a_payer NC cloture annule date_annulation imprime
      date_imprime imprime_1_rappel date_1_rappel imprime_2_rappel date_2_rappel imprime_3_rappel date_3_rappel
      tierspayant accidentravail num_accidenttravail Date_accident_travail type_at remarque PID_statut PID_reponse`,
    zeros: 'PID_statut reste_a_payer',
  },
  fact_lignes: {
    keys: 'FACTURE_ID_',
    columns: `id_fact_lignes Code Libelle Quantite Total_Ligne date_prestation PID_part_statutaire
      PID_participation_personnelle PID_memoire`, // the first four names but Total_Ligne: guess
    zeros: 'PID_part_statutaire PID_participation_personnelle',
  },
  paiement: {
    keys: 'FACTURE_ID_',
    columns: 'id_releve_compte date_paiement montant mode_paiement COMPTE_ID_', // but the first: guess
  },
  compte: { keys: 'id_compte', columns: 'Nom Banque Numero' },
  ext_docs: {
    keys: 'id_ext_document',
    columns:
      'DA_OWNER titre nom_originale nom_fichier remarque Date_Doc date_read page supprimer Doc_Introuvable', // "nom_fichier": guess
  },
  nn_docs_attach: { keys: 'DOCUMENT_ID_ TABLE_ID_ FICHE_ID_ PATIENT_ID_', columns: '' },

  pathologies: {
    isArchiveOnly: true,
    keys: 'PATIENT_ID_',
    columns: 'designation date_AP date_FP date_creation ALD medecin_charge ancienne type',
  },
  tierces: { isArchiveOnly: true, keys: 'PATIENT_ID_', columns: 'nom prenom type telephone' },
  dispositifs: { isArchiveOnly: true, keys: 'PATIENT_ID_', columns: 'description date_creation' },
  nn_allergies: { isArchiveOnly: true, keys: 'ALLERGIE_ID_ TYPEALLERGIES_ID_', columns: 'symptome' },
  type_allergies: { isArchiveOnly: true, keys: 'id_type_allergies', columns: 'titre nom' },
  nn_biologie: {
    isArchiveOnly: true,
    keys: 'BIOLOGIE_ID_ TYPE_BIOLOGIES_ID_',
    columns: 'Valeur_num Valuer_text',
  },
  type_biologies: { isArchiveOnly: true, keys: 'id_type_biologie', columns: 'nom' },
  decomptes: {
    isArchiveOnly: true,
    keys: 'id_decompte',
    columns: 'date_creation statut cc_UCM cc_CMCM cc_patient cc_2eme_rappel cc_3eme_rappel',
  },
  nn_decomptes: { isArchiveOnly: true, keys: 'DECOMPTE_ID_ FACTURES_ID_', columns: '' },
  certificattype: { isArchiveOnly: true, keys: 'id_certificattype', columns: 'nom' },
  medicaments: { isArchiveOnly: true, keys: 'id_medicament', columns: 'nom code_cns' },
  ordonnances: {
    isArchiveOnly: true,
    keys: 'id_ordonnances PATIENT_ID_ DA_OWNER',
    columns: 'date_creation date_document date_expiration Texte_libre Remarque Num_accident date_accident',
  },
  nn_ordonnance: {
    isArchiveOnly: true,
    keys: 'TRAITEMENT_ID_',
    columns: 'id_nn MEDICAMENT_ID_ nom posologie code_cns quantite',
  },
  formulaires: {
    isArchiveOnly: true,
    archive: 'prescriptions',
    keys: 'id_prescriptions PATIENT_ID_ DA_OWNER',
    columns: `type_prescription Titre date_creation date_document date_expiration txt_prescription txt_renseignement
      txt_diagnostic QUA_Remarques medecin_nom medecin_fonction medecin_adresse num_at date_at prise_sang_domicile
      KINE_type_ordonnace KINE_type_traitement KINE_pathologie KINE_date_inter KINE_traitement KINE_corps1 KINE_corps2
      KINE_corps3 KINE_nombre KINE_frequence KINE_frais_deplacement`,
  },
  comptes_rendus: {
    isArchiveOnly: true,
    keys: 'id_compte_rendu PATIENT_ID_ DA_OWNER',
    columns: 'date_creation date_document Compte_rendu intervention_1',
  },
  photos: { isArchiveOnly: true, keys: 'DOC_ID', columns: 'id_photo nom_fichier titre' },
  analyses: {
    isArchiveOnly: true,
    keys: 'ID_analyse PATIENT_ID_',
    columns: `Doc_attach_ID CodeLabUCM CodePhysicianUCM SSNPatient Dest_OrganisationName Dest_LastName Dest_FirstName
      ExaminationDate SpecimenDate RetrieveDate PrescriptionDate ReferenceValue ExaminationStatus RecordComments Archive`,
  },
  laboratoires: {
    isArchiveOnly: true,
    keys: 'CodeLabUCM',
    columns: `OrganisationName Ctc_LastName Ctc_FirstName Ctc_Function Street POBox ZipCode Town Country Phone GSM FAX
      Email`,
  },
  resultats: {
    isArchiveOnly: true,
    keys: 'ANALYSE_ID_',
    columns: `ID_resultat Titre SousTitres CodeTestInternal CodeTestLOINC DescriptionInternal ResultValue Unit UnitType
      ReferenceValue PrecedValue PrecedDate Alarm ResultComment`,
    zeros: '*',
  },
  lettres_texte: { isArchiveOnly: true, keys: 'id_lettre', columns: 'texte_wp' },
  certificats_texte: { isArchiveOnly: true, keys: 'id_certificat', columns: 'texte_wp' },
  // What a practice used before MediPro, which keeps it as an archive.
  zz_codes: { isArchiveOnly: true, keys: 'CODE', columns: 'ORDRE DESCRIPT' },
  zz_medecins: { isArchiveOnly: true, keys: 'CODE', columns: 'NOMPRENOM' },
  zz_patients: { isArchiveOnly: true, keys: 'CODE', columns: 'NOM PRENOM MATRICULE REMARQUE ANTECEDENTS' },
  zz_documents: {
    isArchiveOnly: true,
    keys: 'PATIENT',
    columns: 'DATE DOC DOSS SERIE TYPEDOC REF PAGE TEXTE TEXTE2',
  },
  zz_visites: { isArchiveOnly: true, keys: 'PATIENT', columns: `DDATE DOC DOSS TEXTE PERIMETRE ${measures}` },
} as const satisfies Record<string, MediproFile>;

export type MediproTable = keyof typeof layout;
export const mediproLayout: Readonly<Record<MediproTable, MediproFile>> = layout;
export const mediproTables = Object.keys(layout) as MediproTable[];

/** Without these, there is nothing to import. */
export const requiredTables: readonly MediproTable[] = ['patient', 'utilisateurs'];

/** Every practice has written something into these. */
export const expectedTables: readonly MediproTable[] = [
  'consultation',
  'certificats',
  'lettres',
  'prescriptions',
  'radio',
  'biologie',
  'cr_specialiste',
  'vaccin',
  'allergie',
  'ttt_chronique',
  'facture',
  'fact_lignes',
  'paiement',
  'ext_docs',
  'ordonnances',
  'formulaires',
];

/** The file of a table in this form, without its ending and in lower case. */
export function fileOf(table: MediproTable, form: MediproForm): string | null {
  const { archive, isArchiveOnly } = mediproLayout[table];
  if (form === 'xlsx') return isArchiveOnly ? null : table;
  return archive === undefined ? table : archive;
}

/** Whether the import knows the column. A name that ends in "*" stands for all that begin so. */
export function knowsColumn(table: MediproTable, column: string): boolean {
  const { keys, columns } = mediproLayout[table];
  const name = column.toLowerCase();
  return wordsOf(`${keys} ${columns}`.toLowerCase()).some((known) =>
    known.endsWith('*') ? name.startsWith(known.slice(0, -1)) : name === known,
  );
}

const invoiceTables: readonly MediproTable[] = ['facture', 'fact_lignes', 'paiement'];
export const isInvoiceTable = (name: string): boolean => invoiceTables.some((table) => table === name);

/** Whether it is one of the invoices' tables, and none of its columns is known: some archives don't name them. */
export const lacksHeading = ({ name, columns }: { name: string; columns: readonly string[] }): boolean =>
  columns.length > 0 &&
  invoiceTables.some(
    (table) => table === name.toLowerCase() && !columns.some((column) => knowsColumn(table, column)),
  );

/** The tables that `TABLE_ID_` of an attached document names. All codes are guesses. */
export const attachedTables: Readonly<Record<string, MediproTable>> = {
  1: 'patient',
  2: 'consultation',
  3: 'radio',
  4: 'biologie',
  5: 'cr_specialiste',
  6: 'comptes_rendus',
  7: 'lettres',
  8: 'certificats',
};

/** The `service_radio` of rows that are prescriptions. An archive keeps them among the imaging records. */
export const prescriptionServices = [
  'biologie_medicale',
  'kinesitherapie',
  'imagerie_medicale',
  'soins_domicile',
  'orthophonie',
  'transfert',
];

/** The `TYPEFACTURE_ID_` of invoices that the CNS pays directly. A guess. */
export const DIRECT_PAYMENT_TYPE = '5';

/** What `mode_paiement` stands for. A guess; a payment to an account was made at the bank. */
export const paymentMethods: Readonly<Record<string, string>> = {
  espèces: 'cash',
  especes: 'cash',
  liquide: 'cash',
  carte: 'card',
  virement: 'bank',
  banque: 'bank',
};

/** The program before MediPro: the type of its laboratory reports, and of its prescriptions. Guesses. */
export const OLD_LAB_TYPE = 'LAB';
export const oldPrescriptionTypes: ReadonlySet<string> = new Set(['ORD']);
/** What its cards knew beyond MediPro's, with the label of each text in the memo. */
export const oldMemoColumns: Readonly<Record<string, string>> = {
  ANTECEDENTS: 'Antécédents',
  REMARQUE: 'Remarque',
};
