const mediaTypes: Record<string, string> = {
  pdf: 'application/pdf',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  heic: 'image/heic',
  svg: 'image/svg+xml',
  txt: 'text/plain',
  csv: 'text/csv',
  // Markup is served as text, so that no browser runs it.
  xml: 'text/plain',
  htm: 'text/plain',
  html: 'text/plain',
  rtf: 'application/rtf',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  dcm: 'application/dicom',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
};

/** No program opens this extension. */
export const NEUTRAL_EXTENSION = 'bin';

export function mediaTypeOf(type: string | null): string {
  const extension = normalizeExtension(type);
  return Object.hasOwn(mediaTypes, extension) ? mediaTypes[extension]! : 'application/octet-stream';
}

/** "image/jpeg" gives "jpg", with or without parameters. Undefined for a type without an extension of its own. */
export const extensionOfMediaType = (mediaType: string): string | undefined =>
  extensionsByType.get(mediaType.split(';')[0]!.trim().toLowerCase());

/** The first extension of each type, so that a plain text is "txt". */
const extensionsByType = new Map(
  Object.entries(mediaTypes)
    .map(([extension, type]) => [type, extension] as const)
    .reverse(),
);

/** "PDF" and ".pdf" give "pdf". Anything that isn't an extension, such as a path, gives the neutral one. */
export function normalizeExtension(type: string | null | undefined): string {
  const extension = type?.trim().toLowerCase().replace(/^\.+/, '') ?? '';
  return /^[a-z\d_-]{1,16}(\.[a-z\d]{1,8})?$/.test(extension) ? extension : NEUTRAL_EXTENSION;
}

/** False for what only looks like an extension, as in "Compte rendu Dr. Muller". */
export const isKnownExtension = (extension: string): boolean =>
  Object.hasOwn(mediaTypes, extension) || otherTypes.has(extension);

/** Documents, none of which is a program: only known types are opened outside the application. */
const otherTypes = new Set(
  [
    'avif log md json hl7 zip xls xlsx ppt pptx odt ods odp odg eml msg ics vcf',
    // Models from a dentist's scanner.
    'stl ply obj 3mf',
    'wav m4a aac flac ogg opus wma amr',
    'avi mkv webm m4v mpg mpeg wmv 3gp',
  ]
    .join(' ')
    .split(' '),
);

/** What the first kilobyte of a scan, picture or report begins with, as text of one character per byte. */
const signatures: readonly [extension: string, start: RegExp][] = [
  ['pdf', /%PDF-/],
  ['jpg', /^\xff\xd8\xff/],
  ['png', /^\x89PNG/],
  ['gif', /^GIF8/],
  ['webp', /^RIFF.{4}WEBP/s],
  ['tif', /^(II\*\0|MM\0\*)/],
  ['heic', /^.{4}ftyp(heic|heix|mif1)/s],
  ['dcm', /^.{128}DICM/s],
];
export const SIGNATURE_BYTES = 1024;

/** Tells a document's extension by its first bytes. */
export function extensionOfBytes(start: Uint8Array): string | undefined {
  const text = String.fromCharCode(...start.subarray(0, SIGNATURE_BYTES));
  return signatures.find(([, pattern]) => pattern.test(text))?.[0];
}

export const extensionOfName = (name: string): string => normalizeExtension(/\.([^.]+)$/.exec(name)?.[1]);

const allowedFromPatients = new Set(
  'pdf jpg jpeg png gif webp bmp tif tiff heic txt docx dcm mp3 mp4 mov'.split(' '),
);

/** A stranger's file keeps its extension only if that can't start a program or a macro. */
export function safePatientFileExtension(type: string | null | undefined): string {
  const extension = normalizeExtension(type);
  return allowedFromPatients.has(extension) ? extension : NEUTRAL_EXTENSION;
}

/** Removes separators, reserved characters and the invisible ones that can disguise an extension. */
export function safePatientFileName(name: string | null | undefined): string {
  const clean = (name ?? '')
    .replace(/\p{Cf}/gu, '')
    .replace(/[\p{Cc}/\\?%*:|"<>]/gu, '_')
    .replace(/^[\s.]+/, '');
  // Eighty characters fit into a file name in every encoding.
  const short = [...clean]
    .slice(0, 80)
    .join('')
    .replace(/[\s.]+$/, '');
  return /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(short) ? `_${short}` : short || 'document';
}

/** The name for a copy outside the store. It always ends in the file's real extension. */
export function fileNameFor(name: string | null | undefined, type: string | null): string {
  const clean = safePatientFileName(name);
  const ending = `.${normalizeExtension(type)}`;
  return clean.toLowerCase().endsWith(ending) ? clean : clean + ending;
}
