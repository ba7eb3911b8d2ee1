import { useEffect, useState } from 'react';
import { useAction, useAnswer } from '../../data/operations.ts';

/** The last used printer; the browser's own dialog; anything else is a printer's name. */
export const LAST_USED = 'default';
export const SYSTEM_DIALOG = 'system';

/** Where a document goes and how often. A chosen printer is also the next document's. */
export function useFastPrint() {
  const config = useAnswer('get-printers-config', {});
  const keep = useAction('set-printers-config');
  const print = useAction('fast-print', { onError: () => {} });
  const [copies, setCopies] = useState(1);
  const [chosen, choose] = useState<string | null>(null);
  const stored = config.data?.regular;
  useEffect(() => choose(null), [stored]);
  const printer = chosen ?? stored ?? LAST_USED;
  return {
    printer,
    setPrinter: (name: string) => {
      choose(name);
      keep.mutate({ regular: name });
    },
    copies,
    setCopies,
    /**
     * Rejects with what the printer has against it. After the browser's dialog nobody knows whether the user has
     * printed: that answers "perhaps".
     */
    printHtml: async (html: string): Promise<'printed' | 'perhaps'> => {
      if (printer === SYSTEM_DIALOG) {
        await printInDialog(html);
        return 'perhaps';
      }
      await print.mutateAsync({ html, printerSelection: printer, copies });
      return 'printed';
    },
  };
}

/** Only a page that is there can be printed by the browser: this one stands beside the view for that while. */
async function printInDialog(html: string): Promise<void> {
  const frame = document.createElement('iframe');
  frame.setAttribute('sandbox', 'allow-same-origin allow-modals');
  frame.style.cssText = 'position:fixed;left:-300mm;width:210mm;height:297mm';
  frame.srcdoc = html;
  document.body.append(frame);
  await new Promise((loaded) => frame.addEventListener('load', loaded, { once: true }));
  // Asked while it still ends its loading, a page opens the dialog later, when it would be gone.
  await new Promise((rested) => setTimeout(rested));
  frame.contentWindow?.print();
  frame.remove();
}
