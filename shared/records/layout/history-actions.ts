/*
 * Turns an unknown stored value into a version 2 configuration of the history column's actions,
 * and splits its panel list for display. The key predicates decide what survives: the menu takes
 * actions only, while the panel takes tabs and actions in one ordered list. `shownComposerTabs`
 * and `iconActions` later divide that list with the same tab test, so each entry lands in exactly
 * one of the two.
 */
import { asArray, isObject } from '../../json.ts';
import { parseLayoutNumber, positivePixelNumber } from './stored-values.ts';
import { ICON_PALETTE } from './vocabulary.ts';

/** Which actions and composer tabs the history column offers, and where. An action in neither list is hidden. */
export interface HistoryActionsConfig {
  version: 2;
  showInMenu: string[];
  /** The composer's tabs and the actions shown as icons, told apart by their keys. */
  showInPanel: string[];
  iconColors?: Record<string, string>;
  /** The composer's minimum height in text rows; 1 when absent. */
  composerRows?: number;
  /**
   * The flags are typed `true` because off is expressed by leaving the property out.
   */
  composerFullHeight?: true;
  letterPreviewChars?: number;
  addWeightByDefault?: true;
  saveConsultationWithoutAsking?: true;
}

export const composerTabKeys: readonly string[] = ['text', 'analyses', 'medications'];

/** Every action in catalogue order, except the CNS protocols, which are "protocoleCns-" and their key. */
const actionKeys = [
  'clearInputs',
  'toggleTemplates',
  'addPrescriptionTemplate',
  'saveAsChronicTreatment',
  'vidalCheck',
  'letter',
  'certificateTravail',
  'certificateFamiliales',
  'certificateMaternite',
  'certificateScolare',
  'certificatePresence',
  'certificateDrivingLicense',
  'certificateForeignerMedical',
  'certificateArmee',
  'certificateCureMondorf',
  'certificateSchengen',
  'demandeAnapathDermato',
  'demandeAnapathGeneral',
  'demandeCytoGyneco',
  'demandeGenetique',
  'demandeRitalinInitiale',
  'demandeAssuranceDependance',
  'demandeTransfertEtranger',
  'demandeAdapto',
  'demandeCarteStationnement',
  'demandeRepriseProgressive',
  'declarationSoinsPalliatifs',
  'imagerieMedicale',
  'kinesitherapie',
  'sageFemme',
  'psychomotricite',
  'orthophonie',
  'dietetique',
  'psychotherapie',
  'soinsInfirmiers',
  'rapportR1',
  'compression',
  'aidesVisuelles',
  'paiForms',
  'perioChart',
  'cve',
  'dsp',
  'analysesPicker',
] as const;
export type HistoryActionKey = (typeof actionKeys)[number];
/**
 * Widened to strings so that `includes` accepts a key of unknown origin.
 */
export const historyActionKeys: readonly string[] = actionKeys;

export const defaultHistoryActions: HistoryActionsConfig = {
  version: 2,
  showInMenu: [
    'clearInputs',
    'toggleTemplates',
    'addPrescriptionTemplate',
    'saveAsChronicTreatment',
    'certificateTravail',
    'certificateFamiliales',
    'certificatePresence',
    'imagerieMedicale',
    'kinesitherapie',
  ],
  showInPanel: ['text', 'medications'],
};

/**
 * The pattern needs at least one character after the hyphen, so a bare "protocoleCns-" is
 * rejected.
 */
const isActionKey = (key: unknown): key is string =>
  typeof key === 'string' && (historyActionKeys.includes(key) || /^protocoleCns-./.test(key));
const isTabKey = (key: unknown): key is string => composerTabKeys.includes(key as string);
const isPanelKey = (key: unknown): key is string => isTabKey(key) || isActionKey(key);

/** Reads a stored configuration of any version, dropping what it doesn't know. */
export function normalizeHistoryActions(stored: unknown): HistoryActionsConfig | null {
  if (!isObject(stored)) return null;
  // The set keeps the first of several equal keys, so the doctor's order survives. A repeated key
  // would otherwise show its action twice.
  const showInMenu = [...new Set(asArray(stored.showInMenu))].filter(isActionKey);
  const showInPanel = [...new Set(asArray(stored.showInPanel))].filter(isPanelKey);
  // Version 2 added this action. Since then, its absence means that the doctor hid it.
  const added = 'saveAsChronicTreatment';
  // A configuration without a readable version counts as version 1. Both lists are searched, so an
  // action already shown as an icon isn't added to the menu as well.
  if ((parseLayoutNumber(stored.version) ?? 1) < 2 && ![...showInMenu, ...showInPanel].includes(added)) {
    // A missing neighbour gives -1 + 1 = 0, which is falsy, so the action goes to the end. With
    // the neighbour at index 0, it is inserted at 1.
    showInMenu.splice(showInMenu.indexOf('addPrescriptionTemplate') + 1 || showInMenu.length, 0, added);
  }
  // Tabs may have a colour too, but only one that equals a palette entry exactly; 'red' is
  // dropped.
  const colors = Object.entries(isObject(stored.iconColors) ? stored.iconColors : {}).filter(
    (entry): entry is [string, string] =>
      isPanelKey(entry[0]) && ICON_PALETTE.some((hex) => hex === entry[1]),
  );
  // Limits the rows to 1–20: '35' becomes 20, and an unusable value becomes 1, which is then left
  // out below as the default.
  const composerRows = Math.min(20, positivePixelNumber(stored.composerRows) ?? 1);
  const letterPreviewChars = positivePixelNumber(stored.letterPreviewChars);
  return {
    version: 2,
    showInMenu,
    showInPanel,
    ...(colors.length > 0 && { iconColors: Object.fromEntries(colors) }),
    ...(composerRows > 1 && { composerRows }),
    ...(letterPreviewChars && { letterPreviewChars }),
    ...(stored.composerFullHeight === true && { composerFullHeight: true }),
    ...(stored.addWeightByDefault === true && { addWeightByDefault: true }),
    ...(stored.saveConsultationWithoutAsking === true && { saveConsultationWithoutAsking: true }),
  };
}

export const shownComposerTabs = ({ showInPanel }: HistoryActionsConfig): string[] =>
  showInPanel.filter(isTabKey);

/**
 * Whatever isn't a tab counts as an icon, even an unknown key, so unknown keys must be dropped
 * beforehand by `normalizeHistoryActions`.
 */
export const iconActions = ({ showInPanel }: HistoryActionsConfig): string[] =>
  showInPanel.filter((key) => !isTabKey(key));
