const prefix = '1.2.840.10008.1.2';

/** What decodes each compressed transfer syntax. The receiver accepts no others. */
const decoders = {
  '.5': 'decodeRle',
  '.4.50': 'decodeJpeg',
  '.4.51': 'decodeJpeg',
  '.4.57': 'decodeJpeg',
  '.4.70': 'decodeJpeg',
  '.4.80': 'decodeJpegLs',
  '.4.81': 'decodeJpegLs',
  '.4.90': 'decodeJpeg2000',
  '.4.91': 'decodeJpeg2000',
} as const;

export const decoderOf = (syntax: string): (typeof decoders)[keyof typeof decoders] | undefined =>
  decoders[syntax.slice(prefix.length) as keyof typeof decoders];

/** The uncompressed ones: implicit, explicit and big-endian. */
const plain = ['', '.1', '.2'].map((part) => prefix + part);

export const isReadable = (syntax: string): boolean =>
  plain.includes(syntax) || decoderOf(syntax) !== undefined;
