/*
 * Describes the mail providers that the account form knows, and finds one by an e-mail address or
 * by an IMAP host. Both searches go through the list in order and take the first match. The form
 * fills its four server fields from presetServerDefaults, and asks hasPresetDefaults whether they
 * are still untouched before it replaces them with those of another provider.
 */
import { type Icon, IconBrandGmail, IconBrandWindows, IconBrandYahoo, IconServer } from '@tabler/icons-react';
import type { OAuthProvider } from '#shared/mail/mail.ts';
import { type Text, text } from '../../data/text.ts';

type Server = readonly [host: string, port: number];

export interface EmailProviderPreset {
  /** Empty for any other provider. */
  name: string;
  /**
   * The picker shows a general mail icon where this is absent.
   */
  icon?: Icon;
  hint?: string;
  /**
   * Written in lower case and without the @, since presetForAddress lowers the address and adds
   * the @ itself.
   */
  domains: string[];
  /** Absent where only a sign-in is possible. */
  servers?: { imap: Server; smtp: Server };
  /**
   * Required wherever servers is absent: the picker relies on it, and there would be no other way
   * to link the mailbox.
   */
  oauth?: OAuthProvider;
  /**
   * Changes the label of the password field, so that nobody enters the normal password where the
   * provider wants a separate one.
   */
  appPassword?: true;
  /**
   * Shown in this order. A link must be absolute, because the form prints its host.
   */
  help: { step: Text; link?: string }[];
}

/**
 * Pairs each name with each ending: outlook and live with com and fr give outlook.com, outlook.fr,
 * live.com and live.fr. For Outlook, three names and four endings make twelve domains.
 */
const under = (names: string[], endings: string[]) =>
  names.flatMap((name) => endings.map((ending) => `${name}.${ending}`));

const appPassword = text(
  'emailSettingsPage.providerHelp.appPassword',
  'Créez un mot de passe d’application et saisissez-le ici.',
);
const ownPassword = text(
  'emailSettingsPage.providerHelp.ownPassword',
  'Saisissez le mot de passe de votre messagerie.',
);

/**
 * A constant of its own because presetForImapHost returns it for a second host name, too.
 */
const gmail: EmailProviderPreset = {
  name: 'Gmail',
  icon: IconBrandGmail,
  hint: 'gmail.com',
  domains: ['gmail.com', 'googlemail.com'],
  servers: { imap: ['imap.gmail.com', 993], smtp: ['smtp.gmail.com', 465] },
  oauth: 'gmail',
  appPassword: true,
  help: [
    {
      step: text('emailSettingsPage.providerHelp.gmailStep1', 'Activez la validation en deux étapes.'),
      link: 'https://myaccount.google.com/signinoptions/two-step-verification',
    },
    { step: appPassword, link: 'https://myaccount.google.com/apppasswords' },
  ],
};

/**
 * The empty name is what the form and the picker test to recognise it. It has no domains, so no
 * address leads to it, but its ports prefill the form with 993 and 465.
 */
const other: EmailProviderPreset = {
  name: '',
  icon: IconServer,
  domains: [],
  servers: { imap: ['', 993], smtp: ['', 465] },
  help: [],
};

/**
 * The order is that of the buttons in the picker, with the catch-all last.
 */
export const presets: readonly EmailProviderPreset[] = [
  gmail,
  {
    name: 'Outlook',
    icon: IconBrandWindows,
    hint: 'Hotmail, Live, Microsoft 365',
    domains: [
      ...under(['outlook', 'hotmail', 'live'], ['com', 'fr', 'de', 'be']),
      'hotmail.lu',
      'outlook.pt',
      'msn.com',
    ],
    oauth: 'outlook',
    help: [
      {
        step: text(
          'emailSettingsPage.providerHelp.outlook',
          'Une boîte Outlook se relie en vous connectant chez Microsoft.',
        ),
      },
    ],
  },
  {
    name: 'POST Luxembourg',
    hint: 'pt.lu',
    domains: ['pt.lu'],
    servers: { imap: ['imap.pt.lu', 993], smtp: ['smtp.pt.lu', 465] },
    help: [{ step: ownPassword }],
  },
  {
    name: 'GMX',
    hint: 'gmx.de, gmx.net',
    domains: under(['gmx'], ['de', 'net', 'at', 'ch', 'eu', 'org', 'info', 'lu']),
    servers: { imap: ['imap.gmx.net', 993], smtp: ['mail.gmx.net', 587] },
    help: [
      {
        step: text(
          'emailSettingsPage.providerHelp.gmxStep1',
          'Autorisez l’accès IMAP dans les réglages de GMX.',
        ),
        link: 'https://hilfe.gmx.net/pop-imap/einschalten.html',
      },
      {
        step: text(
          'emailSettingsPage.providerHelp.gmxStep2',
          'Avec la double authentification, il faut un mot de passe d’application.',
        ),
        link: 'https://hilfe.gmx.net/sicherheit/2fa/anwendungsspezifisches-passwort.html',
      },
    ],
  },
  {
    name: 'mail.de',
    domains: ['mail.de'],
    servers: { imap: ['imap.mail.de', 993], smtp: ['smtp.mail.de', 465] },
    help: [{ step: ownPassword }],
  },
  {
    name: 'Yahoo',
    icon: IconBrandYahoo,
    hint: 'yahoo.com, yahoo.fr',
    domains: [...under(['yahoo'], ['com', 'fr', 'de', 'co.uk']), 'ymail.com', 'rocketmail.com'],
    servers: { imap: ['imap.mail.yahoo.com', 993], smtp: ['smtp.mail.yahoo.com', 465] },
    appPassword: true,
    help: [{ step: appPassword, link: 'https://login.yahoo.com/account/security' }],
  },
  {
    name: 'Proton Mail',
    hint: 'proton.me, protonmail.com',
    domains: ['proton.me', 'protonmail.com', 'protonmail.ch', 'pm.me'],
    servers: { imap: ['127.0.0.1', 1143], smtp: ['127.0.0.1', 1025] },
    help: [
      {
        step: text(
          'emailSettingsPage.providerHelp.protonStep1',
          'Installez Proton Mail Bridge sur l’ordinateur qui garde les données.',
        ),
        link: 'https://proton.me/mail/bridge',
      },
      {
        step: text(
          'emailSettingsPage.providerHelp.protonStep2',
          'Connectez-vous dans Bridge et laissez-le ouvert.',
        ),
      },
      {
        step: text(
          'emailSettingsPage.providerHelp.protonStep3',
          'Saisissez ici le mot de passe que Bridge affiche.',
        ),
      },
    ],
  },
  other,
];

export const presetForAddress = (address: string) =>
  presets.find(({ domains }) =>
    domains.some((domain) => address.trim().toLowerCase().endsWith(`@${domain}`)),
  );

/**
 * Finds the preset of an existing account for its help and labels. The host is compared trimmed
 * and in lower case; a name that no preset has, such as mail.example.lu, gives the catch-all.
 */
export function presetForImapHost(host: string | null): EmailProviderPreset {
  const name = host?.trim().toLowerCase();
  // The older Gmail host is not in the list, whose presets hold one IMAP host each.
  return name === 'imap.googlemail.com'
    ? gmail
    : (presets.find(({ servers }) => servers?.imap[0] === name) ?? other);
}

/**
 * Turns the pairs into the field names of the form. A preset without servers yields the empty
 * hosts and usual ports of the catch-all, so the form always has four defined values.
 */
export function presetServerDefaults({ servers = other.servers! }: EmailProviderPreset) {
  const { imap, smtp } = servers;
  return { imap_host: imap[0], imap_port: imap[1], smtp_host: smtp[0], smtp_port: smtp[1] };
}

/**
 * Derived from the function, so the compared fields cannot drift from the ones that it fills in.
 */
type Servers = ReturnType<typeof presetServerDefaults>;

/**
 * All four fields must match, so one changed port is enough to protect what was typed. Comparing
 * as trimmed strings puts numbers and text on the same footing: 993 equals the text 993, and
 * spaces around a host do not count as a change.
 */
export const hasPresetDefaults = (form: Servers, preset: EmailProviderPreset): boolean =>
  Object.entries(presetServerDefaults(preset)).every(
    ([field, value]) => String(form[field as keyof Servers]).trim() === String(value),
  );
