/*
 * Renders a message's body as an HTML document inside a sandboxed iframe and handles its links
 * from outside. When the frame has loaded, listeners are attached to its document. They show a
 * link's target below the frame and stop every click from navigating. A "mailto:" link goes to the
 * parent, and any other target opens a dialog that asks before it has the link opened.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import { type Ref, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { RenderedContent } from '#shared/mail/mail.ts';
import { buildMailViewDocument, linkTarget, type MailViewHeader } from '#shared/mail/view.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAction } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { splitLinkDomain } from '../format.ts';

interface Props {
  content: RenderedContent;
  /** Drawn above the body, for printing. */
  header?: MailViewHeader;
  /**
   * Gives the print dialog access to the frame's window.
   */
  ref?: Ref<HTMLIFrameElement>;
  /**
   * Called after each load of the frame, not just the first.
   */
  onReady?(): void;
  /** Gets the "mailto:" link of an address that was clicked. */
  onMailTo?(link: string): void;
}

/** A message's body in a frame that runs nothing and loads nothing. Its links ask before they open. */
export function MailFrame({ content, header, ref, onReady, onMailTo }: Props) {
  const { t } = useTranslation();
  // Null shows a non-breaking space, which keeps the line's height so that the frame doesn't jump.
  const [hovered, setHovered] = useState<string | null>(null);
  const [clicked, setClicked] = useState<string | null>(null);
  // A changed document reloads the frame, and its load event then calls listen again.
  const page = useMemo(() => buildMailViewDocument(content, header), [content, header]);

  // Has to run on every load, because the listeners belong to the document and go with it.
  function listen(view: Document) {
    // The target is often an element inside the link, such as bold text, hence closest. Not every
    // event target has that method, hence the "?.". An instanceof check with this page's Element
    // would fail for nodes of the frame.
    const urlOf = ({ target }: Event) =>
      linkTarget((target as Element).closest?.('a')?.getAttribute('href') ?? null, content.links);
    // The middle button fires auxclick instead of click and would otherwise open the link without
    // asking.
    for (const type of ['click', 'auxclick'])
      view.addEventListener(type, (event) => {
        // Comes before anything is looked up, so a link without a usable target doesn't navigate
        // either.
        event.preventDefault();
        if (type !== 'click') return;
        const url = urlOf(event);
        // Without onMailTo, as in the print dialog, such a click does nothing. A click beside any
        // link sets null, which leaves the dialog closed.
        if (url?.startsWith('mailto:')) onMailTo?.(url);
        else setClicked(url);
      });
    // Both events bubble, so one listener on the document sees every link, and keyboard focus
    // shows the target as the mouse does.
    for (const type of ['mouseover', 'focusin'])
      view.addEventListener(type, (event) => setHovered(urlOf(event)));
    // Once the pointer has left the frame no further mouseover arrives there, and the last target
    // would stay on display.
    view.documentElement.addEventListener('mouseleave', () => setHovered(null));
    onReady?.();
  }
  return (
    <Stack gap={0} flex={1} mih="14rem">
      <iframe
        ref={ref}
        title={t('mail.content', 'Contenu du message')}
        // Same origin lets this page hear the clicks. Never add "allow-scripts" to it.
        sandbox={header ? 'allow-same-origin allow-modals' : 'allow-same-origin'}
        srcDoc={page}
        style={{ flex: 1, border: '1px solid var(--line)', borderRadius: 'var(--mantine-radius-sm)' }}
        onLoad={({ currentTarget: { contentDocument } }) => contentDocument && listen(contentDocument)}
      />
      <Text size="xs" c="dimmed" truncate>
        {hovered ?? '\u00a0'}
      </Text>
      {clicked && <OpenLinkModal url={clicked} onClose={() => setClicked(null)} />}
    </Stack>
  );
}

function OpenLinkModal({ url, onClose }: { url: string; onClose(): void }) {
  const { t } = useTranslation();
  // The domain is set off in bold, so that it stands out in a long address whose other parts can
  // imitate one.
  const { before, domain, after } = splitLinkDomain(url);
  // An action that succeeds may still answer that nothing was opened. The dialog then stays, so
  // the user can try again or cancel.
  const open = useAction('open-mail-link', {
    onSuccess(isOpened) {
      if (isOpened) onClose();
      else notifyError(new ExplainedError(t('mail.linkNotOpened', 'Ce lien n’a pas pu être ouvert.')));
    },
  });
  return (
    <Dialog title={t('mail.openInBrowser', 'Ouvrir ce lien dans le navigateur ?')} onClose={onClose}>
      <Text ff="monospace" c="dimmed" style={{ overflowWrap: 'anywhere' }}>
        {before}
        <Text component="b" inherit fw={700} c="var(--mantine-color-text)">
          {domain}
        </Text>
        {after}
      </Text>
      <Group justify="end" gap="sm" mt="lg">
        <Button variant="default" data-autofocus onClick={onClose}>
          {t('ui.cancel', 'Annuler')}
        </Button>
        <Button loading={open.isPending} onClick={() => open.mutate({ url })}>
          {t('historyRowMenu.open', 'Ouvrir')}
        </Button>
      </Group>
    </Dialog>
  );
}
