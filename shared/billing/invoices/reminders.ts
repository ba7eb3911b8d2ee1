import { isLuxembourgCountry } from '../../countries.ts';

/** What can be printed of an invoice. "copy" is the certified copy, and "dental" the memoire with the tooth grid. */
export const invoicePapers = ['invoice', 'copy', 'dental', 'rappel1', 'rappel2', 'tribunal'] as const;
export type InvoicePaper = (typeof invoicePapers)[number];

export const defaultReminderLetterText = [
  "<p>À moins qu'il ne s'agisse d'une erreur de comptabilité, la vérification des livres à la date du {currentDate} a montré que vous n'avez pas encore payé les honoraires repris ci-dessous.</p>",
  "<p>Nous pensons qu'il s'agit d'un simple oubli de votre part et nous vous prions de verser le montant échu sur un de nos comptes indiqués ci-dessous. Au cas où vous auriez déjà effectué le virement nous vous prions d'ignorer cette lettre.</p>",
  '<p>Pour toutes informations complémentaires, je me tiens volontiers à votre disposition.</p>',
  "<p>Veuillez agréer, Madame, Monsieur, l'expression de mes meilleures salutations.</p>",
  '<p style="text-align: center"><strong>Erinnerung</strong></p>',
  '<p>Bei Durchsicht unserer Bücher ist uns aufgefallen, dass die oben aufgeführte Rechnung noch nicht beglichen wurde. Bis zum {currentDate} konnte noch kein Zahlungseingang festgestellt werden.</p>',
  '<p>Bitte überweisen Sie den noch ausstehenden Betrag innerhalb von 8 Tagen auf eines der unten aufgeführten Konten. Sollten Sie den noch ausstehenden Betrag bereits überwiesen haben, so bitten wir Sie, dieses Schreiben als gegenstandslos zu betrachten.</p>',
  '<p>Sollten Sie noch Fragen haben, können Sie sich gerne mit mir in Verbindung setzen.</p>',
  '<p>Mit freundlichen Grüßen,</p>',
].join('');

/**
 * The court for a debtor's address. Postal ranges only approximate the three districts, so the print dialog asks the
 * user to check it. For an address abroad, the town is left to be written in.
 */
export function justiceOfPeaceFor(postalCode: string | null | undefined, country?: string | null): string {
  const code = /^(?:L-?\s*)?(\d{4})$/i.exec(postalCode?.trim() ?? '')?.[1];
  if (!code || (country?.trim() && !isLuxembourgCountry(country))) return 'Justice de paix de ……………………';
  if (/^[34]/.test(code)) return 'Justice de paix d’Esch-sur-Alzette';
  return /^(9|6[2-5]|8[5-8])/.test(code) ? 'Justice de paix de Diekirch' : 'Justice de paix de Luxembourg';
}
