import { type Container, parse } from 'postcss';
import { filterDeclarations, sanitize } from '../sanitize.ts';

const ROOT_CLASS = 'agreement';
const basicElements = ['strong', 'b', 'em', 'i', 'u', 'br'];
const elements = [
  ...basicElements,
  ...'p div span section article header footer h1 h2 h3 h4 h5 h6 ul ol li dl dt dd a hr'.split(' '),
  ...'table thead tbody tfoot tr th td caption blockquote code pre small sub sup s'.split(' '),
];
/** No colours, which would clash with the dark theme, and nothing that could hide or move a clause. */
const styles =
  /^(font-(weight|style)|text-(align|decoration|transform)|list-style-type|vertical-align|border-collapse|padding(-\w+)?)$/;

const baseRules = `.${ROOT_CLASS}{line-height:1.55;overflow-wrap:anywhere}
.${ROOT_CLASS} h1{font-size:1.4em;margin-top:0}
.${ROOT_CLASS} h2{font-size:1.1em;margin:1.4em 0 .3em}
.${ROOT_CLASS} a{color:inherit}
.${ROOT_CLASS} table{border-collapse:collapse;width:100%}
.${ROOT_CLASS} :is(th,td){border:1px solid #8886;padding:.3em .6em;text-align:left;vertical-align:top;overflow-wrap:normal}`;

/** Rebuilds an agreement as one safe element that carries its own style sheet. */
export function sanitizeAgreementHtml(html: string): string {
  if (!html) return '';
  const sheets = [...html.matchAll(/<style\b[^>]*>([^<]*)<\/style/gi)].map(([, css]) =>
    filterAgreementCss(css!),
  );
  const attributes = {
    '*': ['class', 'lang'],
    a: ['href'],
    td: ['colspan', 'rowspan'],
    th: ['colspan', 'rowspan'],
  };
  const body = sanitize(html, { elements, attributes, styles });
  return `<div class="${ROOT_CLASS}"><style>${[baseRules, ...sheets].join('\n')}</style>${body}</div>`;
}

/** Confines a style sheet to the agreement's root element. One that can't be parsed is dropped. */
export function filterAgreementCss(css: string): string {
  try {
    return filterRules(parse(css, { map: false }));
  } catch {
    return '';
  }
}

function filterRules({ nodes = [] }: Container): string {
  return nodes
    .map((node) => {
      if (String(node).includes('<')) return '';
      if (node.type === 'atrule')
        return /^(media|supports)$/i.test(node.name) && !/prefers-color-scheme/i.test(node.params)
          ? `@${node.name} ${node.params}{${filterRules(node)}}`
          : '';
      if (node.type !== 'rule') return '';
      const selectors = node.selectors
        .filter((selector) => /^[\w.*][\w\s.*>+~:()-]*$/.test(selector))
        .map((selector) => `.${ROOT_CLASS} ${selector.replace(/^(html|body)\b/i, '')}`.trim())
        .filter((selector) => !/^\S+\s+[+~]/.test(selector));
      const declarations = node.nodes.filter(({ type }) => type === 'decl').join(';');
      return selectors.length ? `${selectors.join(',')}{${filterDeclarations(declarations, styles)}}` : '';
    })
    .join('');
}

/** For short labels: only emphasis and line breaks remain. */
export const agreementHtmlToBasicHtml = (html: string): string => sanitize(html, { elements: basicElements });
