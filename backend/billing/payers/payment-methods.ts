/*
 * Keeps the ways of paying that a practice offers, in a settings table that mixes built-in methods
 * with the doctor's own. The two are told apart by the prefix of the stored name, and that decides
 * whether a label can change and whether a row can be deleted. Writers read the row back after the
 * update or insert and announce 'payers', so callers get what was really stored.
 */
import { randomUUID } from 'node:crypto';
import type { PaymentMethod, PaymentPlace } from '#shared/billing/payments.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';

/** The prefix of the names of a doctor's own methods. Invoices store the name, so the label can change. */
const OWN = 'own-';
/**
 * A method without a name counts as built-in, so it can be neither relabelled nor deleted.
 */
const isOwn = ({ name }: PaymentMethod) => name?.startsWith(OWN) ?? false;

export const listPaymentMethods = (db: Database): PaymentMethod[] =>
  db.all<PaymentMethod>`SELECT * FROM settings_interface_payment_methods ORDER BY id`;

/**
 * Used before and after writing: an unknown id is refused before anything is changed.
 */
const methodOf = (db: Database, id: number): PaymentMethod =>
  db.get<PaymentMethod>`SELECT * FROM settings_interface_payment_methods WHERE id = ${id}` ??
  refuse('payment_method_not_found');

/** Where a method is offered, and the label of a method of the doctor's own. What isn't sent stays. */
export function setPaymentMethodSettings(
  { db, doctor }: DoctorData,
  id: number,
  { label, ...offered }: Partial<Record<PaymentPlace, boolean>> & { label?: string },
): PaymentMethod {
  const method = methodOf(db, id);
  // A false is a value to coalesce, so it switches a place off; a place that isn't sent falls back
  // to the column. The label falls back to the stored one for a built-in method, and also for an
  // own method when the label sent is blank: '  ' trims to an empty string, which `||` passes
  // over.
  db.run`
    UPDATE settings_interface_payment_methods SET history_pid = coalesce(${offered.history_pid}, history_pid),
      history_classic = coalesce(${offered.history_classic}, history_classic),
      new_pid = coalesce(${offered.new_pid}, new_pid), new_classic = coalesce(${offered.new_classic}, new_classic),
      label = ${(isOwn(method) && label?.trim()) || method.label}
    WHERE id = ${id}`;
  announce('payers', doctor);
  return methodOf(db, id);
}

/** A new method is offered everywhere. */
export function addPaymentMethod({ db, doctor }: DoctorData, label: string): PaymentMethod {
  if (!label) refuse('EMPTY_LABEL');
  // The random part of the name keeps two methods with the same label apart.
  const { id } = db.run`
    INSERT INTO settings_interface_payment_methods (name, label, history_pid, history_classic, new_pid, new_classic)
    VALUES (${OWN + randomUUID()}, ${label}, 1, 1, 1, 1)`;
  announce('payers', doctor);
  return methodOf(db, id);
}

/**
 * Reports why nothing was deleted instead of throwing, so the caller can explain it.
 */
export function deletePaymentMethod(
  { db, doctor }: DoctorData,
  id: number,
): { deleted: boolean; reason?: 'NOT_FOUND' | 'BUILT_IN' | 'IN_USE' } {
  const method = listPaymentMethods(db).find((each) => each.id === id);
  if (!method) return { deleted: false, reason: 'NOT_FOUND' };
  if (!isOwn(method)) return { deleted: false, reason: 'BUILT_IN' };
  // An invoice can hold two payments, so both columns are searched. Deleted invoices count too, as
  // they still carry the name.
  const isInUse = db.value`
    SELECT 1 FROM invoices WHERE payment_method = ${method.name} OR payment_method_2 = ${method.name} LIMIT 1`;
  if (isInUse) return { deleted: false, reason: 'IN_USE' };
  db.run`DELETE FROM settings_interface_payment_methods WHERE id = ${id}`;
  announce('payers', doctor);
  return { deleted: true };
}
