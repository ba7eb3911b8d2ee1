import { joined } from '../documents/people.ts';
import { removeDiacritics } from '../text.ts';

/** The doctor's account at the company that carries his SMS. */
export interface SmsProviderSettings {
  /** Absent until the online agenda has stored one. */
  sms_provider?: string;
  twilio_account_sid: string;
  twilio_auth_token: string;
  /** What the patient sees as the sender, with either provider. */
  twilio_sms_sender: string;
  smstools_client_id: string;
  smstools_client_secret: string;
}

/** Stands for a stored secret outside the back end. Sent back, it keeps the secret. */
export const STORED_SECRET = '••••••••';
export const smsSecrets = ['twilio_auth_token', 'smstools_client_secret'] as const;

const LONGEST_SENDER = 11;
/** The credentials that each provider asks for. */
export const smsCredentials = {
  twilio: ['twilio_account_sid', 'twilio_auth_token'],
  smstools: ['smstools_client_id', 'smstools_client_secret'],
} as const;
type Provider = keyof typeof smsCredentials;
export const smsProviderNames: Record<Provider, string> = { twilio: 'Twilio', smstools: 'Smstools' };

export const smsProviderOf = ({ sms_provider }: Pick<SmsProviderSettings, 'sms_provider'>): Provider =>
  sms_provider === 'smstools' ? 'smstools' : 'twilio';

/** Providers take letters and digits without accents, and shorten nothing themselves. */
export const normalizeSmsSender = (text: string): string =>
  removeDiacritics(text)
    .replace(/[^A-Za-z\d]/g, '')
    .slice(0, LONGEST_SENDER);

export const defaultSmsSender = (doctor: { title?: string | null; surname?: string | null }): string =>
  normalizeSmsSender(joined(' ', doctor.title, doctor.surname));

export function normalizeSmsSettings(answer: Partial<SmsProviderSettings> | null): SmsProviderSettings {
  const text = (field: keyof SmsProviderSettings) => answer?.[field] ?? '';
  return {
    ...(answer?.sms_provider && { sms_provider: answer.sms_provider }),
    twilio_account_sid: text('twilio_account_sid'),
    twilio_auth_token: text('twilio_auth_token'),
    twilio_sms_sender: text('twilio_sms_sender').replace(/\s/g, ''),
    smstools_client_id: text('smstools_client_id'),
    smstools_client_secret: text('smstools_client_secret'),
  };
}

/** What to save: the provider in use, its credentials and the sender. */
export function toSmsProviderSettings(
  value: SmsProviderSettings,
  defaultSender: string,
): Partial<SmsProviderSettings> {
  const provider = smsProviderOf(value);
  const credentials = smsCredentials[provider].map((field) => [field, value[field].trim()]);
  return {
    sms_provider: provider,
    ...Object.fromEntries(credentials),
    twilio_sms_sender: (value.twilio_sms_sender || defaultSender).trim(),
  };
}

export const missingCredentials = (value: SmsProviderSettings) =>
  smsCredentials[smsProviderOf(value)].filter((field) => !value[field].trim());

export const isSmsConfigured = (answer: Partial<SmsProviderSettings> | null): boolean =>
  answer !== null && missingCredentials(normalizeSmsSettings(answer)).length === 0;
