import {
  extensionOfBytes,
  extensionOfName,
  isKnownExtension,
  mediaTypeOf,
  safePatientFileName,
} from '#shared/files/file-types.ts';
import type { AttachmentVerdict } from '#shared/mail/mail.ts';
import type { StoredAttachment } from '../mailboxes/mailbox.ts';

type PreviewType = NonNullable<AttachmentVerdict['previewType']>;

const words = (text: string) => text.trim().split(/\s+/);

/** Programs, scripts, shortcuts, disk images, pages that run scripts, and documents with macros. */
const blockedExtensions = new Set(
  words(`exe com scr pif bat cmd msi msp mst msc msix appx appxbundle application appref-ms cpl dll sys ocx gadget
    js jse mjs vb vbs vbe ws wsf wsh wsc sct hta ps1 psm1 psd1 ps1xml sh bash zsh command py pyw pl rb jar jnlp class
    lnk url scf inf reg chm hlp desktop webloc terminal rdp library-ms search-ms settingcontent-ms diagcab
    app pkg dmg deb rpm apk appimage run iso img vhd vhdx cab
    htm html xhtml shtml mht mhtml svg svgz
    docm dotm xlsm xltm xlsb xlam xla xll pptm potm ppam ppsm sldm one mdb accdb ade adp iqy slk`),
);

const previewTypes = new Map<string, PreviewType>([
  ['pdf', 'pdf'],
  ['docx', 'docx'],
  ...words('jpg jpeg png gif webp bmp tif tiff').map((extension) => [extension, 'image'] as const),
  ...words('txt csv').map((extension) => [extension, 'text'] as const),
]);

/** Signatures are matched against the first bytes, in hexadecimal. */
const ZIP = /^504b0304/;
const COMPOUND = /^d0cf11e0/;
/** Windows, Linux and macOS programs, scripts and Windows shortcuts. */
const PROGRAM = /^(4d5a|7f454c46|feedfac[ef]|c[ef]faedfe|cafebabe|2321|4c00000001140200)/;
const images: [signature: RegExp, mime: string][] = [
  [/^ffd8ff/, 'image/jpeg'],
  [/^89504e47/, 'image/png'],
  [/^47494638/, 'image/gif'],
  [/^52494646.{8}57454250/, 'image/webp'],
  [/^424d/, 'image/bmp'],
  [/^(49492[ab]00|4d4d002[ab])/, 'image/tiff'],
  // Phones also name these ".jpg".
  [/^.{8}66747970(68656963|68656978|6d696631)/, 'image/heic'],
];

type Check = (head: string, bytes: Buffer) => boolean;
const startsWith =
  (signature: RegExp): Check =>
  (head) =>
    signature.test(head);
const ENCRYPTED = Buffer.from('EncryptedPackage', 'utf16le');
/** With a password, such a document is a compound file. */
const isNewerOffice: Check = (head, bytes) =>
  ZIP.test(head) || (COMPOUND.test(head) && bytes.includes(ENCRYPTED));
const contentChecks = new Map<string, Check>([
  ...words('xlsx pptx').map((extension) => [extension, isNewerOffice] as const),
  ...words('zip odt ods odp').map((extension) => [extension, startsWith(ZIP)] as const),
  ...words('xls ppt').map((extension) => [extension, startsWith(COMPOUND)] as const),
  // Many programs save rich text or newer documents as ".doc".
  ['doc', startsWith(/^(d0cf11e0|7b5c727466|504b0304)/)],
  ['rtf', startsWith(/^7b5c727466/)],
]);

/** Returns the media type if the content is what the name says. */
const previewMime: Record<PreviewType, (head: string, bytes: Buffer) => string | false | undefined> = {
  pdf: (_, bytes) => bytes.subarray(0, 1024).includes('%PDF-') && 'application/pdf',
  image: (head) => images.find(([signature]) => signature.test(head))?.[1],
  docx: (head, bytes) => isNewerOffice(head, bytes) && mediaTypeOf('docx'),
  text: (head, bytes) => (/^(fffe|feff)/.test(head) || !bytes.subarray(0, 8192).includes(0)) && 'text/plain',
};

/** A long name is cut before its extension, which decides what the file does. */
export function cleanAttachmentName(name: string): string {
  const visible = name.replace(/\p{Cf}/gu, '');
  let end = visible.length;
  while (end > 0 && /[\s.]/.test(visible[end - 1]!)) end--;
  const trimmed = visible.slice(0, end);
  const ending = /\.[\w-]{1,20}$/.exec(trimmed)?.[0] ?? '';
  return safePatientFileName(trimmed.slice(0, end - ending.length)) + ending;
}

/** Plain texts are left out: an ending that is unknown here, such as ".001", may tell a program what they are. */
const extensionOfType = new Map([
  ...words('pdf jpg png gif webp bmp tif heic doc docx rtf dcm').map(
    (extension) => [mediaTypeOf(extension), extension] as const,
  ),
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'xlsx'],
]);

/** Names a file so that programs open it, also if its sender called it "Compte rendu Dr. Weber". */
export function attachmentName({
  name,
  contentType,
}: Pick<StoredAttachment, 'name' | 'contentType'>): string {
  const clean = cleanAttachmentName(name);
  const isTyped = isKnownExtension(extensionOfName(clean)) || judgeName(clean).kind === 'blocked';
  const extension = isTyped ? undefined : extensionOfType.get(contentType.toLowerCase());
  return extension ? `${clean}.${extension}` : clean;
}

export function judgeName(name: string): Omit<AttachmentVerdict, 'mime'> {
  const extension = name.includes('.') ? name.split('.').at(-1)!.toLowerCase() : '';
  if (blockedExtensions.has(extension)) return { kind: 'blocked', previewType: null };
  const previewType = previewTypes.get(extension) ?? null;
  return { kind: previewType ? 'preview' : 'save', previewType };
}

/** Judges a file by its cleaned name and by its content. */
export function classifyAttachment(name: string, bytes: Buffer): AttachmentVerdict {
  const opaque = { previewType: null, mime: 'application/octet-stream' };
  const { kind, previewType } = judgeName(name);
  const head = bytes.toString('hex', 0, 16);
  if (kind === 'blocked' || PROGRAM.test(head)) return { kind: 'blocked', ...opaque };
  const mime = previewType && previewMime[previewType](head, bytes);
  if (mime) return { kind, previewType, mime };
  const isAsNamed = !previewType && contentChecks.get(extensionOfName(name))?.(head, bytes) !== false;
  // Programs also send a PDF as a picture, or the reverse. That harms nobody.
  return { kind: isAsNamed || extensionOfBytes(bytes) ? 'save' : 'blocked', ...opaque };
}
