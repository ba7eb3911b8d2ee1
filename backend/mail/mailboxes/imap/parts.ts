import type { MessageStructureObject as Node } from 'imapflow';
import type { Segment, StoredAttachment, TextPart } from '../mailbox.ts';

export interface BodyPlan {
  segments: Segment<Node>[];
  attachments: Node[];
}

const MOST_PARTS = 1000;
const MOST_SEGMENTS = 10;
const MOST_ATTACHMENTS = 100;

/** Sorts a message's parts into the texts to show and the attachments. */
export function planMessageParts(root: Node | undefined): BodyPlan {
  const plan: BodyPlan = { segments: [], attachments: [] };
  let visited = 0;
  /** Inside a multipart/alternative, the first plain text and the last HTML make one segment. */
  const visit = (node: Node, alternatives?: Segment<Node>): void => {
    if (++visited > MOST_PARTS || /^application\/(x-)?(pkcs7|pgp)-signature$/.test(node.type)) return;
    const hasRoom = plan.segments.length < MOST_SEGMENTS;
    if (node.type.startsWith('multipart/')) {
      const own = !alternatives && hasRoom && node.type === 'multipart/alternative' ? {} : undefined;
      for (const child of node.childNodes ?? []) visit(child, alternatives ?? own);
      if (own && Object.keys(own).length) plan.segments.push(own);
    } else if (isInlineText(node, plan, alternatives) && (alternatives || hasRoom)) {
      const segment = alternatives ?? {};
      if (node.type === 'text/html') segment.html = node;
      else segment.text ??= node;
      if (!alternatives) plan.segments.push(segment);
    } else if (plan.attachments.length < MOST_ATTACHMENTS) plan.attachments.push(node);
  };
  if (root && lacksParts(root)) visit({ ...root, type: 'text/plain', part: 'text' });
  else if (root) visit(root);
  return plan;
}

/** Without a boundary, servers find no part in a multipart message, and its whole body is the text. */
const lacksParts = ({ type, parameters, childNodes = [] }: Node): boolean =>
  type.startsWith('multipart/') &&
  !parameters?.boundary &&
  !childNodes.some((child) => child.size || child.childNodes);

const nameOf = (node: Node) => node.dispositionParameters?.filename ?? node.parameters?.name;

function isInlineText(node: Node, { segments }: BodyPlan, alternatives?: Segment<Node>): boolean {
  if (!/^text\/(plain|html)$/.test(node.type) || node.disposition === 'attachment') return false;
  // Some programs name the message's own text. A named text after it is a file.
  const before = alternatives ? alternatives[node.type === 'text/html' ? 'html' : 'text'] : segments[0];
  return !nameOf(node) || !before;
}

/** A message of one part has no number in its structure. */
export const partIdOf = (node: Node): string => node.part ?? '1';

export function attachmentOf(node: Node): StoredAttachment {
  const ending = node.type === 'message/rfc822' ? 'eml' : /^image\/(\w+)$/.exec(node.type)?.[1];
  return {
    partId: partIdOf(node),
    name: nameOf(node) ?? (ending ? `attachment.${ending}` : 'attachment'),
    // Base64 takes 78 bytes for a line of 57.
    size: Math.round((node.size ?? 0) * (node.encoding === 'base64' ? 57 / 78 : 1)),
    contentType: node.type,
  };
}

export const textPartOf = (
  { type, encoding, parameters = {} }: Node,
  bytes: Uint8Array = Buffer.alloc(0),
): TextPart => ({
  bytes,
  html: type === 'text/html',
  encoding,
  charset: parameters.charset,
  flowed: type === 'text/plain' && /^flowed$/i.test(parameters.format ?? ''),
  delSp: /^yes$/i.test(parameters.delsp ?? ''),
});
