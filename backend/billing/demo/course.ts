import { addDays, utcMoment } from '#shared/dates.ts';
import type { Cents } from '#shared/money.ts';
import type { Dice } from '../../core/demo-practice.ts';

/** The invoice columns that record what happened after it was written. */
type Course = Record<string, string | number | undefined>;

const DEPOSIT: Cents = 2000;
/** The doctor's account for transfers. */
const byTransfer = { payment_method: 'bank', bank_account_id: 101 };
const byCns = { cns_bank_account_id: 1 };

/** Invents the payments and reminders of the demo's invoices up to today. */
export function courses(dice: Dice, today: string) {
  let letters = 0;
  /** In the morning of that day, unless it is still to come. */
  const past = (day: string | undefined) => (day && day < today ? `${day} 08:30:00` : undefined);

  /** Reminders go out together every four weeks, the last time twelve days ago: some are always due again. */
  const reminderDays = Array.from({ length: 30 }, (_, turn) => addDays(today, -12 - 28 * (29 - turn)));
  const nextReminders = (since: string | undefined) =>
    since && reminderDays.find((day) => day >= addDays(since, 31));

  return {
    /** Most patients pay at the desk; the others get a letter, and pay sooner or later. */
    classic(createdAt: Date, total: Cents, isAtDesk = dice.chance(0.55)): Course {
      const created = utcMoment(createdAt);
      const atDesk = { paid_by_patient_at: created, payment_method: dice.oneOf(['card', 'card', 'cash']) };
      if (dice.chance(0.01)) return { deleted_at: created };
      if (isAtDesk) return atDesk;

      const mailed = addDays(created.slice(0, 10), dice.between(1, 3));
      // By turns rather than by chance, so that there is always somebody at each stage of the reminders.
      const patience = ++letters % 20 === 0 ? 300 : dice.between(4, dice.chance(0.75) ? 28 : 90);
      const paid = addDays(mailed, patience);
      const unlessPaid = (day: string | undefined) => (day && day < paid ? day : undefined);
      const first = unlessPaid(nextReminders(mailed));
      const second = unlessPaid(nextReminders(first));
      const reminders = {
        mail_at: past(mailed),
        rappel1_at: past(first),
        rappel2_at: past(second),
        tribunal_at: past(unlessPaid(nextReminders(second))),
      };
      const paidAt = past(paid);
      if (dice.chance(0.04) && total > 2 * DEPOSIT) {
        const deposit = { ...reminders, ...atDesk, patient_amount: DEPOSIT };
        return {
          ...deposit,
          ...(paidAt && {
            patient_amount_2: total - DEPOSIT,
            paid_by_patient_at_2: paidAt,
            payment_method_2: byTransfer.payment_method,
            bank_account_id_2: byTransfer.bank_account_id,
          }),
        };
      }
      return { ...reminders, ...(paidAt && { paid_by_patient_at: paidAt, ...byTransfer }) };
    },

    /** The patient pays his part at the desk, a few of them weeks later; the CNS pays its own within two weeks. */
    direct(createdAt: Date): Course {
      const created = utcMoment(createdAt);
      const paidAt = dice.chance(0.94) ? created : past(addDays(created.slice(0, 10), dice.between(10, 60)));
      const cnsPaidAt = past(addDays(created.slice(0, 10), dice.between(6, 13)));
      return {
        ...(paidAt && {
          paid_by_patient_at: paidAt,
          payment_method: dice.oneOf(['card', 'card', 'card', 'cash']),
        }),
        ...(cnsPaidAt && { paid_by_cns_at: cnsPaidAt, ...byCns }),
      };
    },

    /** After an accident at work, the insurance gets the invoice, and takes its time. */
    accident(createdAt: Date): Course {
      const mailed = addDays(utcMoment(createdAt).slice(0, 10), 4);
      const paidAt = past(addDays(mailed, dice.between(30, 75)));
      return { mail_at: past(mailed), ...(paidAt && { paid_by_cns_at: paidAt, ...byCns }) };
    },
  };
}
