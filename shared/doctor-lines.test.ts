/*
 * Checks the copied lines as a round trip: they are built from doctors, ports and network
 * addresses, then parsed again.
 */
import { expect, test } from 'vitest';
import { buildServerDoctorLines, readDoctorLine } from './doctor-lines.ts';

test('what a practice server offers is read back whole on another computer', () => {
  const lines = buildServerDoctorLines(
    [
      { codePrestataire: '90000001', name: 'Dr Anna  De Weber' },
      { codePrestataire: '90000002', name: '' },
      { codePrestataire: '90000003', name: 'Dr without token' },
    ],
    [
      { port: 54382, codePrestataire: '90000001', serverToken: ' a:1b ' },
      { port: 54383, codePrestataire: '90000002', serverToken: 'zz' },
      { port: 54384, codePrestataire: '90000003', serverToken: '' },
    ],
    [
      { ip: '192.168.1.20', junk: false },
      { ip: '172.32.0.1', junk: true },
      { ip: '10.0.0.4', junk: false },
    ],
  ).split('\n');
  // Two lines come back from three doctors, because the one with an empty token is left out. The
  // junk address is gone, each doctor keeps their own port, and the double space in the name has
  // collapsed, since the reader splits on any run of whitespace.
  expect(lines.map(readDoctorLine)).toEqual([
    {
      code: '90000001',
      token: 'a:1b',
      addresses: ['192.168.1.20:54382', '10.0.0.4:54382'],
      name: 'Dr Anna De Weber',
    },
    { code: '90000002', token: 'zz', addresses: ['192.168.1.20:54383', '10.0.0.4:54383'], name: '' },
  ]);
});

// A code without a token is refused as well, not just a text that starts with no digits.
test.each(['', 'Dr Weber', '90000001'])('%j is no doctor', (line) => expect(readDoctorLine(line)).toBe(null));
