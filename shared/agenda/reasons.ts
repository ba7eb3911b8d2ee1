import { type Language, languages } from '../languages.ts';

/** The online agenda's rules for patients who book by themselves. An offline agenda has none of these fields. */
export interface BookingRules {
  isPrivate: boolean;
  /** Bookings are approved without review. */
  isAutoApprove: boolean;
  /** How long before the appointment the patient may cancel, or null for no limit. */
  cancellationHoursBefore: number | null;
  descriptionMessage: TranslatedText;
  /** True only while the requirements have a text. */
  isAttachmentRequired: boolean;
  attachmentRequirements: TranslatedText;
  /** Not edited, and sent back as they came. */
  patientType: unknown;
  maxPatientsPerSlot: unknown;
}

export interface AppointmentReason extends Partial<BookingRules> {
  id: number;
  reasonName: TranslatedText;
  durationMinutes: number;
  color: string | null;
  /** Several reasons can be the default. */
  isDefault: boolean;
  /** The persons who offer it. */
  persons: { personId: number }[];
}

export interface NoteType {
  id: number;
  name: string;
  color: string | null;
  sortOrder: number;
  /** The number of its notes, which are deleted with it. */
  usageCount: number;
}

/** A text by language. `fallback` is the language shown to a reader whose own has no text. */
export type TranslatedText = { [Each in Language]?: string } & { fallback?: Language };

export const reasonColourPalette = [
  ...['#ef4444', '#f97316', '#eab308', '#84cc16', '#10b981', '#06b6d4'],
  ...['#3b82f6', '#8b5cf6', '#ec4899', '#64748b', '#000000'],
];

/** Returns a reason's name in the reader's language, from its stored text or its record. */
export function reasonDisplayText(
  name: TranslatedText | string | null | undefined,
  language: string,
): string {
  const texts = typeof name === 'string' ? decodeReasonName(name) : (name ?? {});
  const preferred = [language as Language, texts.fallback ?? 'fr', ...languages];
  return preferred.map((each) => texts[each]?.trim()).find(Boolean) ?? '';
}

/** A name is stored as plain text, which counts as French, or as the JSON of its texts. */
export function decodeReasonName(stored: string): TranslatedText {
  const plain: TranslatedText = { fr: stored, fallback: 'fr' };
  if (!stored.startsWith('{')) return plain;
  try {
    const texts = Object.entries(JSON.parse(stored)).filter(([, text]) => typeof text === 'string');
    return Object.fromEntries(texts);
  } catch {
    return plain;
  }
}

export const encodeReasonName = (name: TranslatedText | string): string =>
  typeof name === 'string' ? name.trim() : JSON.stringify(name);
