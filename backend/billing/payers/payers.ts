import type { OtherPayer } from '#shared/billing/payments.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';

export const listOtherPayers = (db: Database): OtherPayer[] =>
  db.all<OtherPayer>`SELECT * FROM other_payers ORDER BY id`;

export interface PayerCard {
  short_name: string;
  address: string;
}

/** The practice's own payers pay like patients: no CNS, and reminders. */
export function addOtherPayer({ db, doctor }: DoctorData, { short_name, address }: PayerCard): OtherPayer {
  refuseTakenName(db, short_name);
  const { id } = db.run`
    INSERT INTO other_payers (short_name, address, rappels, is_cns, is_for_new, releve)
    VALUES (${short_name}, ${address}, 1, 0, 1, 0)`;
  announce('payers', doctor);
  return otherPayer(db, id);
}

/** What isn't sent stays. The CNS's own payers keep their names: invoices and statements go by them. */
export function changeOtherPayer(
  { db, doctor }: DoctorData,
  id: number,
  card: Partial<PayerCard>,
): OtherPayer {
  if (card.short_name) refuseTakenName(db, card.short_name, id);
  db.run`
    UPDATE other_payers SET short_name = iif(is_cns, short_name, coalesce(${card.short_name}, short_name)),
      address = coalesce(${card.address}, address)
    WHERE id = ${id}`;
  announce('payers', doctor);
  return otherPayer(db, id);
}

function refuseTakenName(db: Database, name: string, id = 0): void {
  const isTaken = listOtherPayers(db).some(
    (payer) => payer.id !== id && payer.short_name.toLowerCase() === name.toLowerCase(),
  );
  if (isTaken) refuse('payer_name_taken', { name });
}

/** The payer of that number; an unknown one is refused. */
export const otherPayer = (db: Database, id: number): OtherPayer =>
  db.get<OtherPayer>`SELECT * FROM other_payers WHERE id = ${id}` ?? refuse('payer_not_found');
