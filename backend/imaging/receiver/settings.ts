import { z } from 'zod';
import { shortText, whole } from '../../core/calls/fields.ts';
import { defineSetting } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';

/** The quiet time after which a study counts as complete, in seconds. */
const QUIET = { least: 5, most: 600, usual: 30 };
const quietText = `debounceSeconds must be between ${QUIET.least} and ${QUIET.most}`;

export const receiverFields = {
  enabled: z.boolean(),
  port: z.int('invalid port').min(1, 'invalid port').max(65_535, 'invalid port'),
  aeTitle: z.string().trim().min(1, 'aeTitle required').max(16, 'aeTitle too long (max 16 chars)'),
  selectedDoctorCode: z
    .string()
    .nullable()
    .transform((code) => code?.trim() || null),
  debounceSeconds: z
    .number(quietText)
    .transform(Math.round)
    .pipe(z.number().min(QUIET.least, quietText).max(QUIET.most, quietText)),
};

/** Any field that a damaged file has wrong takes its default. */
const stored = z.object({
  enabled: receiverFields.enabled.catch(false),
  port: receiverFields.port.catch(11_112),
  aeTitle: receiverFields.aeTitle.catch('VUZO'),
  selectedDoctorCode: receiverFields.selectedDoctorCode.catch(null),
  debounceSeconds: receiverFields.debounceSeconds.catch(QUIET.usual),
});

const [getReceiverSettings, writeReceiverSettings] = defineSetting('dicomReceiver', stored, stored.parse({}));

/** A device is known by the title that it sends and the address from which it calls. */
const device = z.object({
  title: shortText,
  address: shortText,
  /** Null until somebody has decided. */
  isAllowed: z.boolean().nullable(),
  lastCallAt: whole,
});
export type DicomDevice = z.output<typeof device>;

const [getDicomDevices, writeDicomDevices] = defineSetting('dicomDevices', z.array(device), []);

/** A change of an installation's settings stays on its computer, but clients show these of their server too. */
const telling =
  <Value>(write: (value: Value) => Value) =>
  (value: Value): Value => {
    const written = write(value);
    announce('imaging-receiver', null);
    return written;
  };
const setReceiverSettings = telling(writeReceiverSettings);
const setDicomDevices = telling(writeDicomDevices);

export { getDicomDevices, getReceiverSettings, setDicomDevices, setReceiverSettings };
