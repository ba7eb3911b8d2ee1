/*
 * Offers the image receiver to callers as operations: its status, its settings, the doctors to
 * choose from, the decisions about devices, and a count of what needs attention. A status is put
 * together at each request from the stored settings and the state that the running receiver has
 * reported. Saving writes the settings first and then applies them, which restarts or stops the
 * receiver.
 */
import { z } from 'zod';
import { flag, shortText } from '../../core/calls/fields.ts';
import { getDoctorName, heldDoctors } from '../../core/data/installation.ts';
import { operation } from '../../core/operation.ts';
import { lanAddresses } from '../../network/lan.ts';
import { decideDevice } from './devices.ts';
import { applyReceiverSettings, countOpenStudies, getReceiverState, getReceivingDoctor } from './receiver.ts';
import { getDicomDevices, getReceiverSettings, receiverFields, setReceiverSettings } from './settings.ts';

const needs = 'settings.access';

/** They concern the receiver of the computer that holds the databases, not one doctor. */
export const receiverOperations = {
  'get-dicom-receiver': operation('GET dicom-receiver/status', {
    needs,
    reads: ['installation', 'imaging-receiver'],
    run: async () => ({
      ...getReceiverSettings(),
      ...getReceiverState(),
      ips: await reachableAddresses(),
      devices: getDicomDevices(),
    }),
  }),

  'save-dicom-receiver': operation('PUT dicom-receiver/settings', {
    needs,
    input: z.object(receiverFields).partial().shape,
    run(changes) {
      console.log('[dicom-receiver] save settings', changes);
      // An undefined field would overwrite the stored value when spread, so { port: 104, enabled:
      // undefined } has to change just the port. Null stays, because it is a value for the doctor.
      const given = Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined));
      const saved = setReceiverSettings({ ...getReceiverSettings(), ...given });
      // Reads the settings again by itself, so it has to come after the write.
      applyReceiverSettings();
      return saved;
    },
  }),

  'get-dicom-receiver-doctors': operation('GET dicom-receiver/doctors', {
    needs,
    reads: 'installation',
    run: () => heldDoctors().map((code) => ({ codePrestataire: code, name: getDoctorName(code) ?? code })),
  }),

  'decide-dicom-device': operation('PUT dicom-receiver/devices', {
    needs,
    input: { title: shortText, address: shortText, isAllowed: flag.nullable() },
    run: ({ title, address, isAllowed }) => decideDevice(title, address, isAllowed),
  }),

  /** What somebody has to look at: new devices, and studies that no doctor gets. */
  'count-dicom-questions': operation('GET dicom-receiver/questions', {
    needs: 'start-page',
    reads: ['installation', 'imaging-receiver'],
    run: () => {
      if (!getReceiverSettings().enabled) return 0;
      const undecided = getDicomDevices().filter(({ isAllowed }) => isAllowed === null).length;
      // Two undecided devices, three open studies without a doctor and a problem give 2 + 3 + 1 =
      // 6. With a doctor it is 3.
      return (
        undecided +
        (getReceivingDoctor() ? 0 : countOpenStudies()) +
        Number(Boolean(getReceiverState().problem))
      );
    },
  }),
};

export async function reachableAddresses() {
  const all = await lanAddresses();
  // Addresses marked as junk are given just when there are no others.
  const likely = all.filter(({ junk }) => !junk);
  return (likely.length ? likely : all).map(({ ip, iface }) => ({ address: ip, iface }));
}
