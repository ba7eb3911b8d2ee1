/*
 * Offers the doctor's two PKCS#12 files to the windows: one operation stores them, and two tell
 * how long they are valid. The reading ones go through `listEconnectorCertificates`, which needs
 * no unsealing.
 */
import { z } from 'zod';
import { shortText } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import {
  hasEconnectorSaasP12Settings,
  listEconnectorCertificates,
  saveEconnectorSaasP12Settings,
} from './p12-store.ts';

/**
 * The limit counts base64 characters, four for every three bytes, so a file may have at most
 * 150,000 bytes.
 */
const file = z.base64().min(1).max(200_000);

export const p12Operations = {
  /** Says what is stored, never the files or their pass phrases. */
  'econnector-saas-p12-settings-get': operation('GET econnector/saas-p12-settings', {
    needs: 'settings.access',
    reads: 'settings',
    run: (_, { db }) => ({
      hasSettings: hasEconnectorSaasP12Settings(db),
      certificates: listEconnectorCertificates(db),
    }),
  }),
  'econnector-saas-p12-settings-set': operation('POST econnector/saas-p12-settings', {
    needs: 'settings.access',
    input: {
      p12AuthBase64: file,
      p12AuthPassword: shortText,
      p12SignBase64: file,
      p12SignPassword: shortText,
    },
    seconds: 120,
    run: async (settings, call) => {
      // Throws a refusal if either file fails to open, so success is reported only after both were
      // stored.
      await saveEconnectorSaasP12Settings(call, settings);
      return { success: true };
    },
  }),
  'econnector-saas-p12-certificates': operation('GET econnector/saas-p12-certificates', {
    needs: 'user',
    reads: 'settings',
    run: (_, { db }) => ({ certificates: listEconnectorCertificates(db) }),
  }),
};
