import type { MessageStructureObject as Node } from 'imapflow';
import type { Segment, StoredAttachment, TextPart } from '../mailbox.ts';

export interface BodyPlan {
  segments: Segment<Node>[];
  attachments: Node[];
}

const MOST_PARTS = 1000;
const MOST_TEXTS = 50;
const MOST_ATTACHMENTS = 100;

/** Sorts a message's parts into the texts to show and the attachments. */
export function planMessageParts(root: Node | undefined): BodyPlan {
  const plan: BodyPlan = { segments: [], attachments: [] };
  let visited = 0;
  let texts = 0;
  /** Adds the texts of a part to `segments`. `alternatives` are the other versions of what it says. */
  const visit = (node: Node, segments: Segment<Node>[], alternatives: Segment<Node>[] = []): void => {
    if (++visited > MOST_PARTS || /^application\/(x-)?(pkcs7|pgp)-signature$/.test(node.type)) return;
    const { childNodes = [] } = node;
    if (node.type === 'multipart/alternative') {
      const versions: Segment<Node>[][] = [];
      for (const child of childNodes) {
        const version: Segment<Node>[] = [];
        visit(child, version, [...alternatives, ...versions.flat()]);
        versions.push(version);
      }
      segments.push(...chooseVersions(versions));
    } else if (node.type.startsWith('multipart/')) {
      for (const child of childNodes) visit(child, segments, alternatives);
    } else if (isInlineText(node, segments, alternatives) && texts < MOST_TEXTS) {
      texts++;
      segments.push({ [formOf(node)]: [node] });
    } else if (plan.attachments.length < MOST_ATTACHMENTS) plan.attachments.push(node);
  };
  if (root && lacksParts(root)) visit({ ...root, type: 'text/plain', part: 'text' }, plan.segments);
  else if (root) visit(root, plan.segments);
  return plan;
}

const formOf = ({ type }: Node) => (type === 'text/html' ? 'html' : 'text');

/** The last version with HTML and the first plain one make one segment. */
function chooseVersions(versions: Segment<Node>[][]): Segment<Node>[] {
  const hasHtml = (version: Segment<Node>[]) => version.some(({ html }) => html);
  const rich = versions.findLast(hasHtml);
  const plain = versions.find((version) => version.length && !hasHtml(version));
  if (!rich || !plain) return rich ?? plain ?? [];
  return [
    {
      html: rich.flatMap(({ html, text }) => html ?? text ?? []),
      text: plain.flatMap(({ text }) => text ?? []),
    },
  ];
}

/** Without a boundary, servers find no part in a multipart message, and its whole body is the text. */
const lacksParts = ({ type, parameters, childNodes = [] }: Node): boolean =>
  type.startsWith('multipart/') &&
  !parameters?.boundary &&
  !childNodes.some((child) => child.size || child.childNodes);

const nameOf = (node: Node) => node.dispositionParameters?.filename ?? node.parameters?.name;

/** Some programs name the message's own text. A named text after it is a file. */
function isInlineText(node: Node, before: Segment<Node>[], alternatives: Segment<Node>[]): boolean {
  if (!/^text\/(plain|html)$/.test(node.type) || node.disposition === 'attachment') return false;
  return !nameOf(node) || !(before.length || alternatives.some((one) => one[formOf(node)]));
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
