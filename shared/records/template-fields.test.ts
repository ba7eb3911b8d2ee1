/*
 * Checks that a template is filled from the patient's data and from the texts of present and past
 * consultations.
 */
import { expect, test } from 'vitest';
import { fillTemplateFields } from './template-fields.ts';

/**
 * The name looks like a field itself, so a second pass of replacing would show up as "Muller
 * Muller".
 */
const patient = { surname: 'Muller', name: '{surname}', matricule: '1980031200000', no_matricule: 1 };

test('fields are replaced once, and a generated matricule is left out', () => {
  expect(fillTemplateFields('{surname} {name} [{matricule}] {other}', patient)).toBe(
    'Muller {surname} [] {other}',
  );
});

test('a history lists the texts of its type newest first, and undated ones last', () => {
  // The unreadable date sorts last and prints no day, and the blank text gives no line. Measures
  // come in the order of their own table, not of the JSON.
  const consultations = {
    types: [{ id: 1 }, { id: 2 }, { id: 4, is_health_parameters: 1 }],
    current: { 4: '{"poi":"70","pou":"64"}' },
    past: [
      { created_at: 'unknown', texts: { 1: 'Fièvre' } },
      { created_at: '2024-03-01 23:45:00', texts: { 1: 'Toux' } },
      { created_at: '2025-01-10 08:00:00', texts: { 1: 'Contrôle' } },
      { created_at: '2025-06-01 08:00:00', texts: { 1: ' ' } },
    ],
  };
  expect(fillTemplateFields('{history:1}|{history:2}|{consultation:4}', patient, consultations)).toBe(
    '10/01/2025 : Contrôle\n01/03/2024 : Toux\nFièvre||64 /min, 70 kg',
  );
});
