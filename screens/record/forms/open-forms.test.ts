/*
 * Checks how a patient's open forms are kept as drafts of his tab. `formsOf` builds a new store
 * each time over the stubbed session storage, so a second call after `pagehide` plays the reloaded
 * page. `beforeEach` gives each test an empty storage, and `afterEach` takes the stubbed globals
 * away again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hasDrafts, OpenPatients } from '../../patients/open/open-patients.ts';
import { PatientForms } from './open-forms.ts';

vi.mock('../../shell/context.ts', () => ({}));

const formOf = (displayKey: string) => ({ displayKey, label: { key: displayKey, french: displayKey } });
const [work, school, presence] = [formOf('work'), formOf('school'), formOf('presence')];
const formsOf = (patientId: number) => new PatientForms(new OpenPatients('test'), patientId);
const page = new EventTarget();

beforeEach(() => {
  // Bound, because a bare global call would lose its receiver, as would the two methods of the map
  // below.
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  const stored = new Map<string, string>();
  vi.stubGlobal('sessionStorage', { getItem: stored.get.bind(stored), setItem: stored.set.bind(stored) });
});
afterEach(() => vi.unstubAllGlobals());

test('a draft survives a reload, with its own patient only', () => {
  const forms = formsOf(1);
  forms.open(work, { formType: 'a' });
  forms.setDraft(work, forms.entryOf(work)!.instance, { days: 3 });
  page.dispatchEvent(new Event('pagehide'));
  expect(formsOf(1).entryOf(work)).toMatchObject({ opening: { formType: 'a' }, draft: { days: 3 } });
  expect(formsOf(2).entryOf(work)).toBeUndefined();
});

test('an open tool is no unsaved work, unlike an open form', () => {
  const patients = new OpenPatients('test');
  const forms = new PatientForms(patients, 1);
  forms.open({ ...school, isTool: true }, {});
  expect(hasDrafts(patients.tabOf(1)!)).toBe(false);
  forms.open(work, {});
  expect(hasDrafts(patients.tabOf(1)!)).toBe(true);
});

test('a replaced form can neither write into its successor nor close it', () => {
  const forms = formsOf(1);
  forms.open(work, {});
  const { instance } = forms.entryOf(work)!;
  // Opening again gives the form a new instance, so the one kept above is out of date, and both
  // calls below must change nothing.
  forms.open(work, { id: 7 });
  forms.setDraft(work, instance, 'late');
  forms.close(work, instance);
  expect(forms.entryOf(work)).toEqual({ instance: expect.any(String), opening: { id: 7 } });
});

test('an edit closes the other forms, except those that hold typed text', () => {
  const forms = formsOf(1);
  const all = [work, school, presence];
  for (const form of [school, presence]) forms.open(form, {}, all);
  forms.setDraft(school, forms.entryOf(school)!.instance, 'typed');
  // `work` is in `all` too, but `open` closes the others before it stores the new entry.
  // `presence` has no draft and goes, while `school` keeps its text.
  forms.open(work, { id: 7, isUpdate: true }, all);
  expect(all.filter((form) => forms.entryOf(form))).toEqual([work, school]);
});
