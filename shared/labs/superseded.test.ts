import { expect, test } from 'vitest';
import { withoutSuperseded } from './superseded.ts';

const file = (lab: string | null, reference: string | null, status: string | null) => ({
  regibox_lab: lab,
  regibox_reference: reference,
  regibox_examination_status: status,
});

test('a complete result hides its partial one, but not another laboratory’s of the same number', () => {
  const listed = [file('A', '1', 'Complet'), file('B', '1', 'Complet'), file(null, null, null)];
  expect(withoutSuperseded([file('A', '1', 'Partiel'), ...listed])).toEqual(listed);
});
