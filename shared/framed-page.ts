/**
 * A page of somebody else's HTML, for the `srcdoc` of a frame that is sandboxed without "allow-scripts". Its policy runs
 * nothing and loads nothing. It is shown on white paper, as it was written, whatever the application's theme.
 */
export const framedPage = (styles: readonly string[], body: string): string =>
  `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
${[PAPER, ...styles].map((style) => `<style>${style}</style>`).join('')}</head>
<body>${body}</body></html>`;

const POLICY = "default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; base-uri 'none'";

const PAPER = `
html { color-scheme: light; background: #fff; color: #1a1b1e; }
body { margin: 16px; font: 14px/1.5 system-ui, sans-serif; overflow-wrap: break-word; }`;
