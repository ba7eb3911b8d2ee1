import { findElements, parseXml, type XmlElement } from '#shared/xml/read.ts';
import { verbatim, type Xml } from '#shared/xml/write.ts';
import { refuse } from '../../core/refusal.ts';

const SAML = 'urn:oasis:names:tc:SAML:2.0:assertion';

/** Takes the assertion out of an answer, or refuses with the answer's status code. */
export function extractSamlAssertion(answer: string, text: string): Xml {
  const root = parseXml(answer);
  const assertion = findElements(root, 'Assertion').find(({ namespaceURI }) => namespaceURI === SAML);
  if (assertion) return verbatim(withOuterNamespaces(cutOut(answer, assertion.nodeName), assertion));
  const message = findElements(root, 'StatusMessage')[0]?.textContent ?? '';
  if (message.includes('AccessForbidden')) return refuse('esante_access_forbidden');
  // The message may name people, the code doesn't.
  const codes = findElements(root, 'StatusCode').map((status) => status.getAttribute('Value'));
  return refuse('esante_failed', { text, code: codes.at(-1)?.split(':').at(-1) ?? '' });
}

/** The element exactly as it was received: written anew, its signature would break. */
function cutOut(answer: string, name: string): string {
  const tags = new RegExp(`<(/?)${name}(?=[\\s/>])[^>]*>`, 'g');
  let depth = 0;
  let start = -1;
  for (const tag of answer.matchAll(tags)) {
    if (start < 0) start = tag.index;
    depth += tag[1] ? -1 : 1;
    if (depth === 0) return answer.slice(start, tag.index + tag[0].length);
  }
  throw new Error('the assertion has no end');
}

/**
 * Prefixes that the answer declares further out go along on the assertion's own tag. They count for values too, such as
 * `xs:string`. The signed form stays the same.
 */
function withOuterNamespaces(assertion: string, element: XmlElement): string {
  const tagEnd = assertion.search(/[\s/>]/);
  const ownTag = assertion.slice(0, assertion.indexOf('>'));
  const missing = new Map<string, string>();
  for (let outer = element.parentNode as XmlElement | null; outer?.attributes; ) {
    for (const { name, value } of Array.from(outer.attributes)) {
      const [, prefix = ''] = /^xmlns(?::(.+))?$/.exec(name) ?? [null, null];
      if (prefix === null || missing.has(name) || new RegExp(`\\s${name}\\s*=`).test(ownTag)) continue;
      if (!prefix || new RegExp(`\\b${prefix}\\b`).test(assertion)) missing.set(name, value);
    }
    outer = outer.parentNode as XmlElement | null;
  }
  const declared = [...missing].map(
    ([name, value]) => ` ${name}="${value.replaceAll('&', '&amp;').replaceAll('"', '&quot;')}"`,
  );
  return assertion.slice(0, tagEnd) + declared.join('') + assertion.slice(tagEnd);
}
