import { joined } from '../documents/people.ts';

/** Who invites, as the texts name him. */
export interface SenderProfile {
  title?: string | null;
  name?: string | null;
  surname?: string | null;
  numeroRue?: string | null;
  rue?: string | null;
  codePostal?: string | null;
  localite?: string | null;
  telephone?: string | null;
  fax?: string | null;
  email?: string | null;
}

/** How to be left alone, then who is writing. Without a surname in the profile, that is the given name. */
export function inviteSmsFooter(name: string, { title, surname, telephone, email }: SenderProfile): string {
  const [phone, address] = [telephone?.trim(), email?.trim()];
  const optOut = phone
    ? `Pour ne plus recevoir ces SMS, appelez le ${phone}`
    : address && `Pour ne plus recevoir ces SMS, écrivez à ${address}`;
  return joined('\n', optOut, surname?.trim() ? joined(' ', title, surname) : name);
}

export function inviteEmailSignature(name: string, profile: SenderProfile): string {
  const { numeroRue, rue, codePostal, localite, telephone, fax, email } = profile;
  const after = (label: string, value: string | null | undefined) =>
    value?.trim() && `${label}${value.trim()}`;
  const address = joined(
    '\n',
    name,
    joined(', ', numeroRue, rue),
    joined(' ', after('L - ', codePostal), localite),
    after('Tel. ', telephone),
    after('Fax ', fax),
    email,
  );
  return `\n\n-- \nCordialement / Mit freundlichen Grüßen / Kind regards,\n\n${address}`;
}

/** Patients can book from the month after next. */
export function inviteSubject(today = new Date()): string {
  const month = new Date(today.getFullYear(), today.getMonth() + 2, 1);
  const [french, german, english] = ['fr', 'de', 'en'].map((language) =>
    month.toLocaleDateString(language, { month: 'long' }),
  );
  return `Rendez-vous à partir du 1er ${french} / Terminbuchung ab 1. ${german} / Appointments from ${english} 1`;
}
