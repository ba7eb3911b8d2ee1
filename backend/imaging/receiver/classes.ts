import { isReadable } from '../decoding/transfer-syntaxes.ts';

const storage = '1.2.840.10008.5.1.4.1.1';

/** The classes of single images, which a report can show. Volumes, structured reports and films are none. */
const imageClasses = new Set(
  [
    '1', // computed radiography
    '1.1',
    '1.1.1', // digital X-ray
    '1.2',
    '1.2.1', // mammography
    '1.3',
    '1.3.1', // intra-oral X-ray
    '3',
    '3.1',
    '6',
    '6.1', // ultrasound
    '7',
    '7.2',
    '7.3',
    '7.4', // secondary capture
    '12.1',
    '12.2', // angiography and fluoroscopy
    '77.1.1',
    '77.1.2',
    '77.1.4', // photographs
    '77.1.5.1',
    '77.1.5.2', // photographs of the eye
  ].map((part) => `${storage}.${part}`),
);

export const VERIFICATION = '1.2.840.10008.1.1';

/** Whether images of this class can be received, and in which of the offered transfer syntaxes. */
export const acceptClass = (sopClass: string, offered: readonly string[]) => ({
  isImage: imageClasses.has(sopClass),
  syntax: offered.find(isReadable),
});
