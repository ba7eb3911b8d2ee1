import { expect, test } from 'vitest';
import { withoutSuperseded } from './superseded.ts';

const file = (lab: string | null, reference: string | null, status: string | null, ...titles: string[]) => ({
  regibox_lab: lab,
  regibox_reference: reference,
  regibox_examination_status: status,
  regibox_titles: titles.length ? JSON.stringify(titles) : null,
});

test('a complete result hides what it holds itself, and no other part or laboratory of the same number', () => {
  const listed = [
    file('A', '1', 'Complet', 'HEMATOLOGIE', 'CHIMIE'),
    file('A', '1', 'Complet', 'BACTERIOLOGIE'),
    file('A', '1', 'Partiel', 'SEROLOGIE'),
    file('B', '1', 'Complet', 'CHIMIE'),
    file(null, null, null),
  ];
  const hidden = [file('A', '1', 'Complet', 'CHIMIE'), file('A', '1', 'Partiel', 'BACTERIOLOGIE')];
  expect(withoutSuperseded([hidden[1]!, ...listed, hidden[0]!])).toEqual(listed);
});
