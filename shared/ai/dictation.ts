import type { FillSlot } from './fill.ts';
import type { AiProvider } from './providers.ts';

export const speechModels = ['oak-1', 'enhanced'] as const;
export type SpeechModel = (typeof speechModels)[number];

/** How a doctor dictates, and how his dictation is filled in. */
export interface AiDictationSettings {
  smModel: SpeechModel;
  /** "auto" lets the service find the language, which only "oak-1" does. */
  smLanguageOak: string;
  smLanguageEnhanced: string;
  /** Tells the speakers apart. */
  smDiarization: boolean;
  /** The speech service's address, one of `speechAddresses`. */
  smAddress: string;
  aiProvider: AiProvider;
  /** The chosen model of each provider. "latest" is the newest that works. */
  aiModels: Record<AiProvider, string>;
  /** The model may read the records of the recording's patients. */
  recordAccess: boolean;
  /** The doctor's own texts, by place. Without one the default applies. */
  instructions: Record<string, string>;
}

export interface AiDictationState {
  settings: AiDictationSettings;
  /** The services whose key is stored, each with a short hint of it. */
  keys: Partial<Record<'speech' | AiProvider, string>>;
}

export const speechLanguageOf = ({ smModel, smLanguageOak, smLanguageEnhanced }: AiDictationSettings) =>
  smModel === 'oak-1' ? smLanguageOak : smLanguageEnhanced;

/** The languages that the speech service publishes. It has a medical vocabulary for some, with "enhanced" only. */
export const speechLanguages: readonly { code: string; isMedical: boolean }[] = [
  ...['fr', 'de', 'en', 'es', 'nl', 'da', 'fi', 'no', 'sv'].map((code) => ({ code, isMedical: true })),
  ...[
    ...['pt', 'it', 'ar', 'ba', 'be', 'bg', 'bn', 'ca', 'cmn', 'cs', 'cy', 'el', 'eo', 'et', 'eu', 'fa'],
    ...['ga', 'gl', 'he', 'hi', 'hr', 'hu', 'ia', 'id', 'ja', 'ko', 'lt', 'lv', 'mn', 'mr', 'ms', 'mt'],
    ...['pl', 'ro', 'ru', 'sk', 'sl', 'sw', 'ta', 'th', 'tl', 'tr', 'ug', 'uk', 'ur', 'vi', 'yue'],
  ].map((code) => ({ code, isMedical: false })),
];

/** The places at which the speech service listens. The first is the default. */
export const speechAddresses = [
  'wss://eu.rt.speechmatics.com/v2',
  'wss://eu2.rt.speechmatics.com/v2',
  'wss://neu.rt.speechmatics.com/v2',
];

/** The longest instruction that is kept and sent. */
export const LONGEST_INSTRUCTION = 4000;

/** The places with an instruction of their own, besides one for each type of visit text, named by its id. */
export const instructionPlaces = [
  'general',
  'antecedents',
  'allergies',
  'medicines',
  'labs',
  'forms',
  'text',
];

/** What a speech session is logged with. */
export interface SpeechLog {
  id: string;
  startedAt: string;
  model: SpeechModel;
  language: string;
  /** Their ids. */
  patients: number[];
}

/** The most patients of one recording. */
export const MOST_PATIENTS = 12;

/** A patient of the recording. The labels are P1, P2 and so on, in its order. */
export interface FillPatient {
  label: string;
  patientId: number;
  firstName: string;
  /** In words, such as "7 months". */
  age: string | null;
  sex: 'male' | 'female' | null;
}

export interface FillRequest {
  fillId: string;
  slot: FillSlot;
  /** What the block holds now. */
  block: string;
  patients: FillPatient[];
  /** The label of the patient whose block is filled. */
  thisPatient: string;
  transcript: string;
  today: string;
  /** The English name of the language to write in. */
  writeLanguage: string;
  instructions: { general: string; place: string };
}
