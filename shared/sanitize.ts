import sanitizeHtml from 'sanitize-html';

/** What may survive of foreign HTML. Scripts, event handlers and comments never do. */
export interface HtmlRules {
  /** Other elements are unwrapped: their text stays. */
  elements: readonly string[];
  /** By element, or "*" for all. */
  attributes?: Record<string, string[]>;
  /** The properties kept in `style` attributes. */
  styles?: RegExp;
  /** Keeps the pictures that are part of the text. Any other would be loaded from elsewhere. */
  ownPictures?: true;
}

/** Dropped with everything inside them. */
const removedElements =
  'script style title textarea option noscript iframe object embed template svg math xmp'.split(' ');

/** The one HTML sanitiser. The result is balanced, so that it can't reach out of its place. */
export function sanitize(
  html: string,
  { elements, attributes = {}, styles, ownPictures }: HtmlRules,
): string {
  return sanitizeHtml(html.replaceAll(MARK, ''), {
    allowedTags: [...elements, ...(ownPictures ? ['img'] : [])],
    allowedAttributes: {
      ...(ownPictures && { img: ['src', 'alt', 'width', 'height'] }),
      ...attributes,
      '*': [...(attributes['*'] ?? []), 'style'],
      a: [...(attributes.a ?? []), 'target', 'rel'],
    },
    allowedSchemes: ['https', 'http', 'mailto', 'tel'],
    allowProtocolRelative: false,
    ...(ownPictures && {
      allowedSchemesByTag: { img: ['data'] },
      exclusiveFilter: ({ tag, attribs }) =>
        tag === 'img' && !/^data:image\/(png|jpeg|gif|webp);/i.test(attribs.src ?? ''),
    }),
    nonTextTags: removedElements,
    parseStyleAttributes: false,
    transformTags: {
      '*': (tagName, { style = '', ...others }) => {
        const kept = styles ? filterDeclarations(style, styles) : '';
        const link = tagName === 'a' && { target: '_blank', rel: 'noopener noreferrer' };
        return { tagName, attribs: { ...others, ...(kept && { style: kept }), ...link } };
      },
    },
  });
}

/**
 * Marks what sanitised HTML strikes out: without its tags, it would read as valid. Changes nothing if there is none. Once
 * the tags are gone, `writeStruckOut` puts "~~" in place of the marks.
 */
export function markStruckOut(safe: string): string {
  /** For each open element, whether its text is struck out. */
  const open: boolean[] = [];
  return safe.replace(/<(\/?)(\w+)([^>]*)>|[^<]+/g, (part, end, name, attributes) => {
    const isStruckOut = open.at(-1) ?? false;
    if (!name) return isStruckOut && /[^\s\p{Cf}\p{Mn}]/u.test(part) ? MARK + part + MARK : part;
    if (end) open.pop();
    else if (!attributes.endsWith('/'))
      open.push(isStruckOut || /^(s|strike|del)$/.test(name) || /style="[^"]*line-through/.test(attributes));
    return part;
  });
}

/** Two pieces that are struck out may stand side by side. */
export const writeStruckOut = (text: string): string =>
  text.replaceAll(MARK + MARK, '').replaceAll(MARK, '~~');

const MARK = '\0';

/** Keeps the declarations of these properties, unless their value could load or hide something. */
export function filterDeclarations(declarations: string, properties: RegExp): string {
  return declarations
    .split(';')
    .flatMap((declaration) => {
      const colon = declaration.indexOf(':');
      const property = declaration.slice(0, Math.max(colon, 0)).trim().toLowerCase();
      const value = declaration.slice(colon + 1).trim();
      const isPlain = /^[\w\s#%.,'"!+/-]+$/.test(value.replace(/\b(?:rgb|hsl)a?\([\d\s%.,/]*\)/gi, '0'));
      return isPlain && properties.test(property) ? `${property}:${value}` : [];
    })
    .join(';');
}
