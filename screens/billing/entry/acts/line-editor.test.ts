import { expect, test } from 'vitest';
import { completer } from './line-editor.tsx';

test('a usual act is suggested once, and a template of the same act beside it', () => {
  const entry = (code: string, desc: string) => [
    code,
    { code, desc, coefficient: '1', nomenclatureNo: '90' },
  ];
  const codes = Object.fromEntries([entry('C1', 'Consultation'), entry('C6', 'Consultation du soir')]);
  const shortcuts = [
    { text: 'C6', label: 'Consultation du soir' },
    { text: 'C6', label: 'Certificat' },
  ];
  const labels = (typed: string) => completer(codes, shortcuts)(typed).map(({ label }) => label);
  expect(labels('c')).toEqual(['Consultation', 'Consultation du soir', 'Certificat']);
  expect(labels('consultation')).toEqual(['Consultation du soir', 'Consultation']);
});
