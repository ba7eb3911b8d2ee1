/*
 * Checks the whole path of the PKCS#12 settings, from the operations down to the settings table,
 * with a certificate that is valid for ten days.
 */
import { expect, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { testPractice } from '../../app/testing.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { testPkcs12 } from '../../doctors/testing.ts';
import { getEconnectorSaasP12Settings } from './p12-store.ts';

test('the files are checked and sealed, and a window learns only when they expire', async () => {
  const { ask, db } = testPractice();
  // Base64 takes the place of the desktop's encryption here, which is enough to keep the pass
  // phrase from showing in plain text.
  setDesktop({ secure: { encrypt: btoa, decrypt: atob } } as unknown as Desktop);
  const file = testPkcs12({ password: 'pass-phrase', days: 10 }).file.toString('base64');
  const settings = {
    p12AuthBase64: file,
    p12AuthPassword: 'pass-phrase',
    p12SignBase64: file,
    p12SignPassword: 'pass-phrase',
  };
  // The first file opens and the second doesn't, so the refusal must name the second, and nothing
  // may have been written by then.
  await expect(
    ask('econnector-saas-p12-settings-set', { ...settings, p12SignPassword: 'x' }),
  ).rejects.toThrow('p12_sign_password');
  expect(getEconnectorSaasP12Settings(db)).toBeNull();

  await ask('econnector-saas-p12-settings-set', settings);
  expect(getEconnectorSaasP12Settings(db)).toEqual(settings);
  const shown = await ask('econnector-saas-p12-settings-get');
  // A little less than ten days are left by now, and rounding down gives 9.
  expect(shown.certificates[0]).toMatchObject({ kind: 'auth', expiringSoon: true, daysLeft: 9 });
  expect(JSON.stringify([shown, db.all`SELECT * FROM settings`])).not.toContain('pass-phrase');
});
