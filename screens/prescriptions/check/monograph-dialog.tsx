/*
 * Shows a drug's monograph in a dialog. The modal asks for it by `vmpId`, and once the answer is
 * there its HTML goes through `ServicePage` into a sandboxed iframe. The iframe first loads a
 * fixed page of the application and gets the HTML by message afterwards, so the markup isn't
 * inserted into the application's own document.
 */
import { useEffect, useRef } from 'react';
import { useAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';

export function VidalMonographModal({
  vmpId,
  drugName,
  onClose,
}: {
  vmpId: number;
  drugName: string;
  onClose(): void;
}) {
  const monograph = useAnswer('get-vidal-monograph', { vmpId });
  const title = `Vidal - ${drugName}`;
  return (
    <Dialog size="80%" title={title} onClose={onClose}>
      <Answered by={monograph}>{({ html }) => <ServicePage title={title} html={html} />}</Answered>
    </Dialog>
  );
}

/** A page of the outside service, as it was sent. It has no access to the application, see `screens/public/service-page.html`. */
export const ServicePage = ({ title, html }: { title: string; html: string }) => (
  <Frame key={html} title={title} html={html} />
);

function Frame({ title, html }: { title: string; html: string }) {
  const frame = useRef<HTMLIFrameElement>(null);
  useEffect(() => {
    // Without `allow-same-origin` the frame has an opaque origin that no target origin could name,
    // hence `'*'`. The listener runs for one load only, or the page would be sent again at each
    // later one.
    const { current } = frame;
    // The page that it becomes loads, too.
    current?.addEventListener('load', () => current.contentWindow?.postMessage(html, '*'), { once: true });
  }, [html]);
  return (
    <iframe
      ref={frame}
      title={title}
      sandbox="allow-scripts allow-popups"
      src="/service-page.html"
      style={{ display: 'block', width: '100%', height: '62vh', border: 0, background: 'white' }}
    />
  );
}
