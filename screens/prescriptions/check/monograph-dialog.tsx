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

/** A page of the outside service. It runs no scripts and has no access to the application. */
export const ServicePage = ({ title, html }: { title: string; html: string }) => (
  <iframe
    title={title}
    sandbox="allow-popups"
    srcDoc={html}
    style={{ display: 'block', width: '100%', height: '62vh', border: 0, background: 'white' }}
  />
);
