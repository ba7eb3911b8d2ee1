import { addDays, utcMoment } from '#shared/dates.ts';
import type { Cents } from '#shared/money.ts';
import type { Dice } from '../../core/data/demo-practice.ts';
import type { ImportedInvoice } from '../invoices/imported-invoices.ts';

/** What happened to an invoice after it was written. */
type Course = Partial<ImportedInvoice>;

const DEPOSIT: Cents = 2000;
/** The doctor's account for transfers. */
const byTransfer = { paymentMethod: 'bank', bankAccountId: 101 };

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
      const atDesk = { paidByPatientAt: created, paymentMethod: dice.oneOf(['card', 'card', 'cash']) };
      if (dice.chance(0.01)) return { deletedAt: created };
      if (isAtDesk) return atDesk;

      const mailed = addDays(created.slice(0, 10), dice.between(1, 3));
      // By turns rather than by chance, so that there is always somebody at each stage of the reminders.
      const patience = ++letters % 20 === 0 ? 300 : dice.between(4, dice.chance(0.75) ? 28 : 90);
      const paid = addDays(mailed, patience);
      const unlessPaid = (day: string | undefined) => (day && day < paid ? day : undefined);
      const first = unlessPaid(nextReminders(mailed));
      const second = unlessPaid(nextReminders(first));
      const reminders = {
        mailAt: past(mailed),
        rappel1At: past(first),
        rappel2At: past(second),
        tribunalAt: past(unlessPaid(nextReminders(second))),
      };
      const paidAt = past(paid);
      if (dice.chance(0.04) && total > 2 * DEPOSIT) {
        const deposit = { ...reminders, ...atDesk, patientAmount: DEPOSIT };
        return {
          ...deposit,
          ...(paidAt && {
            patientAmount2: total - DEPOSIT,
            paidByPatientAt2: paidAt,
            paymentMethod2: byTransfer.paymentMethod,
            bankAccountId2: byTransfer.bankAccountId,
          }),
        };
      }
      return { ...reminders, ...(paidAt && { paidByPatientAt: paidAt, ...byTransfer }) };
    },

    /** The patient pays his part at the desk, a few of them weeks later; the CNS pays its own within two weeks. */
    direct(createdAt: Date): Course {
      const created = utcMoment(createdAt);
      const paidAt = dice.chance(0.94) ? created : past(addDays(created.slice(0, 10), dice.between(10, 60)));
      const cnsPaidAt = past(addDays(created.slice(0, 10), dice.between(6, 13)));
      return {
        ...(paidAt && {
          paidByPatientAt: paidAt,
          paymentMethod: dice.oneOf(['card', 'card', 'card', 'cash']),
        }),
        ...(cnsPaidAt && { paidByCnsAt: cnsPaidAt }),
      };
    },

    /** After an accident at work, the insurance gets the invoice, and takes its time. */
    accident(createdAt: Date): Course {
      const mailed = addDays(utcMoment(createdAt).slice(0, 10), 4);
      const paidAt = past(addDays(mailed, dice.between(30, 75)));
      return { mailAt: past(mailed), ...(paidAt && { paidByCnsAt: paidAt }) };
    },
  };
}
