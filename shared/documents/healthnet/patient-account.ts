import { fill } from '../fill.ts';
import { joined, type PrintedPatient } from '../people.ts';
import { plainLines, richText } from '../rich-text.ts';

interface Doctor {
  bank_details: string | null;
  bank_accounts: string | null;
}

/** How such a text may begin: "À virer sur mon compte :", or "Prière de payer endéans les 10 jours sur un des comptes". */
const request =
  /^(?:[^\d,:\n]*\b(?:virer|verser|payer|r[ée]gler|virement)\b(?:[^\d,:\n]|\d+ jours)*?\s|n° de )?comptes?\b(?:\s+(?:suivant|bancaire)s?)?\s*:?\s*/i;

/**
 * The account to which a patient pays his part of a fee note: as on bills, but on one line and without their request to
 * pay. Empty if the practice has noted none.
 */
export function patientAccount(
  doctor: Doctor,
  values: { matricule?: PrintedPatient['matricule']; date?: string } = {},
): string {
  const text = plainLines(fill(richText(doctor.bank_details), values));
  const account = text.replace(request, '');
  return joined(', ', ...account.split(/[,;]?\s*\n/)) || accountOf(doctor.bank_accounts);
}

/** One for patients if there is any, else the one that the CNS pays to. */
function accountOf(stored: string | null): string {
  const accounts: { id: number; details?: string | null; is_cns?: 0 | 1 }[] = JSON.parse(stored || '[]');
  const named = accounts.filter(({ details }) => details?.trim());
  const account = named.find(({ id }) => id > 100) ?? named.find(({ is_cns }) => is_cns) ?? named[0];
  return account?.details?.trim() ?? '';
}
