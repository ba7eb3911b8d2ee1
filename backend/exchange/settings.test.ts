/*
 * Takes the same two settings into one practice twice, first as a physician's and then as her own,
 * to check when a dietitian's starting layout gives way.
 */
import { expect, test } from 'vitest';
import { testPractice } from '../app/testing.ts';
import { writeDietitianLayout } from '../record/record.ts';
import { takeSettings } from './settings.ts';

test('a new dietitian gets what she had arranged at her other place, and not what a physician had', () => {
  const here = testPractice();
  const sent = [
    { key: 'patientHistoryActionsConfig', value: '{"showInMenu":[],"showInPanel":["letter"]}' },
    { key: 'patientHeaderDisplay', value: '{"showSex":true,"showPrintButton":true}' },
  ];
  const take = (isOwn: boolean) => takeSettings(here, sent, { neverOverwrite: false, isOwn });
  writeDietitianLayout(here);
  // This must come first: it stores nothing, so the next call still finds the starting layout to
  // replace.
  expect(take(false)).toMatchObject({ updated: 0, unchanged: 2 });
  expect(take(true)).toMatchObject({ updated: 2 });
});
