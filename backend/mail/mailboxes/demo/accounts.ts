/*
 * Makes up the mail accounts of a demo doctor from the name in the doctor's row; for any other
 * doctor the list is empty.
 */
import type { EmailAccount } from '#shared/mail/mail.ts';
import { fold } from '#shared/text.ts';
import { demoDoctors, isDemoDoctor } from '../../../core/data/demo-practice.ts';
import type { DoctorData } from '../../../core/database.ts';
import { getDoctorRow } from '../../../doctors/doctors.ts';

/** Each demo doctor has a mailbox, and the first also holds the practice's. */
export function demoAccounts({ doctor, db }: DoctorData): EmailAccount[] {
  if (!isDemoDoctor(doctor)) return [];
  const name = getDoctorRow(db)?.title_name_surname ?? '';
  // Joins the runs of plain letters with dots, so a folded "dr anna weber" gives "dr.anna.weber".
  // Without any such letters the doctor's code is used.
  const local =
    fold(name)
      .match(/[a-z]+/g)
      ?.join('.') ?? `dr.${doctor}`;
  const own = account(-1, name, local);
  if (doctor !== demoDoctors[0]) return [own];
  // The `is_practice` mark gives this account its own file and its own first messages in the demo
  // mailbox.
  return [own, { ...account(-2, 'Secrétariat du cabinet', 'secretariat'), is_practice: 1 }];
}

const account = (id: number, name: string, local: string): EmailAccount => ({
  id,
  email: `${local}@example.org`,
  provider: 'demo',
  display_name: name,
  imap_host: null,
  imap_port: null,
  imap_secure: null,
  imap_username: null,
  smtp_host: null,
  smtp_port: null,
  last_status: 'ok',
  last_status_message: null,
  last_checked_at: null,
  is_for_esante: 0,
  is_practice: 0,
  signature: name,
});
