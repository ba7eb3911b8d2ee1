/*
 * Describes how each kind of document appears on screen: its name, icon and history category, and
 * how its form opens. `screenOf` is the one table, looked up by kind, for instance when a row is
 * copied or its print dialog gets a title. `documentScreens` is the same table as a list, with the
 * kind added to each entry, for code that walks all kinds. `labelOfKind` also accepts kinds that
 * have no entry in the table and then takes the name from `recordKinds`.
 */
import {
  type Icon,
  IconApple,
  IconBabyBottle,
  IconBabyCarriage,
  IconBath,
  IconBrain,
  IconBriefcaseOff,
  IconCar,
  IconClockCheck,
  IconEyeglass,
  IconNurse,
  IconPlane,
  IconPlaneDeparture,
  IconPuzzle,
  IconRadioactive,
  IconReportMedical,
  IconSchool,
  IconShield,
  IconSock,
  IconSpeakerphone,
  IconStretching,
  IconUsers,
  IconWorld,
} from '@tabler/icons-react';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import { type RecordDocumentKind, recordKinds } from '#shared/records/kinds.ts';
import type { HistoryActionKey } from '#shared/records/layout/history-actions.ts';
import { type Text, text } from '../data/text.ts';
import { requestScreens } from './request-kinds.ts';

/**
 * Four members are required, and the others are left out where they don't apply. `expires` and
 * `defaultMode` allow a single value each, so their absence is the only way to say no. The kind
 * itself isn't a member: it is the key in `screenOf`, and `documentScreens` adds it.
 */
export interface DocumentScreen {
  /** Names the form and its action in the doctor's stored settings. Each protocol of the CNS is an action of its own. */
  displayKey: HistoryActionKey | 'demandeProtocoleCns';
  /** Names the history category in stored layouts. */
  category: string;
  /**
   * A translation key with its French text, not a finished string. The table is built once when
   * the module loads, while `t(label.key, label.french)` runs at display and so follows the
   * current language. It also titles the history rows of a kind without `titleOf`, or whose
   * `titleOf` returns undefined.
   */
  label: Text;
  icon: Icon;
  /**
   * A number holds for the whole kind, such as the 400 of `kine` or the 440 of `certForeigner`. A
   * function lets the width depend on the document's type.
   */
  defaultWidth?: number | ((type: string) => number);
  /** For a kind with several types: names one. Its action lists them in a menu. */
  titleOf?(type: string): string | undefined;
  /** Each type is an action of its own, keyed by this and the type. */
  actionPrefix?: string;
  /** A long form opens as a dialog, which has room for the page beside the fields. */
  defaultMode?: 'modal';
  /** It has an expiry date, whose default the doctor sets under its `displayKey`. */
  expires?: true;
}

/**
 * The `Record` type makes the compiler demand an entry for every kind. The order of the entries
 * matters too: `documentScreens` takes it over, so the kinds of `requestScreens` come after
 * `certSchengen` and before `demandesTransfertEtranger`. Don't align `displayKey` or `category`
 * with the kind's key or with French spelling: `certScolaire` has `certificateScolare`, and
 * settings and layouts already stored under these names would no longer be found.
 */
export const screenOf: Record<DocumentKind, DocumentScreen> = {
  certTravail: {
    displayKey: 'certificateTravail',
    category: 'CertificatesTravail',
    icon: IconBriefcaseOff,
    label: text('headerPatientMenu.certTravail', 'Incapacité de travail'),
  },
  certFamiliales: {
    displayKey: 'certificateFamiliales',
    category: 'CertificatesFamiliales',
    icon: IconUsers,
    label: text('headerPatientMenu.certFamiliales', 'Congé pour raisons familiales'),
  },
  certMaternite: {
    displayKey: 'certificateMaternite',
    category: 'CertificatesMaternite',
    icon: IconBabyCarriage,
    label: text('headerPatientMenu.certMaternite', 'Congé de maternité'),
  },
  certScolaire: {
    displayKey: 'certificateScolare',
    category: 'CertificatesScolare',
    icon: IconSchool,
    label: text('headerPatientMenu.certScolare', 'Certificat scolaire'),
  },
  certPresence: {
    displayKey: 'certificatePresence',
    category: 'CertificatesPresence',
    icon: IconClockCheck,
    label: text('headerPatientMenu.certPresence', 'Attestation de Présence'),
  },
  certDriving: {
    displayKey: 'certificateDrivingLicense',
    category: 'CertificatesDrivingLicense',
    icon: IconCar,
    defaultWidth: 400,
    label: text('headerPatientMenu.certDrivingLicense', 'Permis de conduire'),
  },
  certForeigner: {
    displayKey: 'certificateForeignerMedical',
    category: 'CertificatesForeignerMedical',
    icon: IconWorld,
    defaultWidth: 440,
    label: text('headerPatientMenu.certForeignerMedical', 'Contrôle médical des étrangers'),
  },
  certArmee: {
    displayKey: 'certificateArmee',
    category: 'CertificatesArmee',
    icon: IconShield,
    label: text('headerPatientMenu.certArmee', 'Aptitude au test de l’armée'),
  },
  certCureMondorf: {
    displayKey: 'certificateCureMondorf',
    category: 'CertificatesCureMondorf',
    icon: IconBath,
    label: text('headerPatientMenu.certificateCureMondorf', 'Cure à Mondorf'),
  },
  certSchengen: {
    displayKey: 'certificateSchengen',
    category: 'CertificatesSchengen',
    icon: IconPlane,
    label: text('headerPatientMenu.certSchengen', 'Certificat Schengen (stupéfiants)'),
  },
  ...requestScreens,
  demandesTransfertEtranger: {
    displayKey: 'demandeTransfertEtranger',
    category: 'DemandesTransfertEtranger',
    icon: IconPlaneDeparture,
    defaultWidth: 440,
    label: text('headerPatientMenu.demandeTransfertEtranger', 'Transfert à l’étranger'),
  },
  imagerie: {
    displayKey: 'imagerieMedicale',
    category: 'ImagerieMedicale',
    icon: IconRadioactive,
    label: text('headerPatientMenu.imagerieMedicale', 'Imagerie médicale'),
  },
  kine: {
    displayKey: 'kinesitherapie',
    category: 'Kinesitherapies',
    icon: IconStretching,
    defaultWidth: 400,
    expires: true,
    label: text('headerPatientMenu.kinesitherapie', 'Kinésithérapie'),
  },
  sageFemme: {
    displayKey: 'sageFemme',
    category: 'SageFemmes',
    icon: IconBabyBottle,
    defaultWidth: 400,
    expires: true,
    label: text('headerPatientMenu.sageFemme', 'Sage-femme'),
  },
  psycho: {
    displayKey: 'psychomotricite',
    category: 'Psychomotricites',
    icon: IconPuzzle,
    defaultWidth: 400,
    expires: true,
    label: text('headerPatientMenu.psychomotricite', 'Psychomotricité'),
  },
  ortho: {
    displayKey: 'orthophonie',
    category: 'Orthophonies',
    icon: IconSpeakerphone,
    defaultWidth: 400,
    expires: true,
    label: text('headerPatientMenu.orthophonie', 'Orthophonie'),
  },
  dietetique: {
    displayKey: 'dietetique',
    category: 'Dietetiques',
    icon: IconApple,
    expires: true,
    label: text('headerPatientMenu.dietetique', 'Diététique'),
  },
  psychotherapie: {
    displayKey: 'psychotherapie',
    category: 'Psychotherapies',
    icon: IconBrain,
    expires: true,
    label: text('headerPatientMenu.psychotherapie', 'Psychothérapie'),
  },
  soinsInfirmiers: {
    displayKey: 'soinsInfirmiers',
    category: 'SoinsInfirmiers',
    icon: IconNurse,
    defaultWidth: 400,
    expires: true,
    label: text('headerPatientMenu.soinsInfirmiers', 'Soins infirmiers'),
  },
  rapportR1: {
    displayKey: 'rapportR1',
    category: 'RapportsR1',
    icon: IconReportMedical,
    expires: true,
    label: text('headerPatientMenu.rapportR1', 'Demande de rapport R1'),
  },
  compression: {
    displayKey: 'compression',
    category: 'Compression',
    icon: IconSock,
    defaultWidth: 400,
    expires: true,
    label: text('headerPatientMenu.compression', 'Vêtements de compression'),
  },
  aidesVisuelles: {
    displayKey: 'aidesVisuelles',
    category: 'AidesVisuelles',
    icon: IconEyeglass,
    defaultWidth: 400,
    expires: true,
    label: text('headerPatientMenu.aidesVisuelles', 'Aides visuelles'),
  },
};

/** Names a kind where all documents of a record are listed. Prescriptions and letters have no form that names them. */
export function labelOfKind(kind: RecordDocumentKind): Text {
  // Renamed to the members of `Text`, so that the fallback below has the same shape as a screen's
  // label.
  const { labelKey: key, title: french } = recordKinds[kind];
  // The cast admits kinds that `screenOf` lacks and makes the lookup possibly undefined, which the
  // optional chaining needs. `kine` thus gets `Kinésithérapie` from its screen, while a
  // prescription falls through to the name in `recordKinds`.
  return (screenOf as Partial<Record<RecordDocumentKind, DocumentScreen>>)[kind]?.label ?? { key, french };
}

/** In the order of the panels and menus. */
export const documentScreens = Object.entries(screenOf).map(([kind, screen]) => ({
  kind: kind as DocumentKind,
  ...screen,
}));
