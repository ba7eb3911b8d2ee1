/** Opens a small window that stays above all others, with the styles of this page. */
export async function openOnTop(size: { width: number; height: number }): Promise<Window> {
  await window.vuzoActivate();
  const onTop = await window.documentPictureInPicture!.requestWindow({
    ...size,
    disallowReturnToOpener: true,
  });
  const { document: page } = onTop;
  for (const { name, value } of document.documentElement.attributes)
    page.documentElement.setAttribute(name, value);
  for (const style of document.querySelectorAll('style, link[rel=stylesheet]'))
    page.head.append(style.cloneNode(true));
  // An operator who holds Ctrl while a wheel turns would zoom it, and the browser would cover the button that stops him.
  for (const event of ['wheel', 'keydown'] as const)
    onTop.addEventListener(event, (given) => given.ctrlKey && given.preventDefault(), { passive: false });
  return onTop;
}

/** The title row and the frame, which count as part of the window. */
const frameOf = (onTop: Window) => ({
  width: onTop.outerWidth - onTop.innerWidth,
  height: onTop.outerHeight - onTop.innerHeight,
});

export async function placeInMiddle(onTop: Window, size: { width: number; height: number }): Promise<void> {
  const [width, height] = [size.width + frameOf(onTop).width, size.height + frameOf(onTop).height];
  const { availWidth, availHeight } = window.screen;
  const [left, top] = [availWidth - width, availHeight - height].map((room) => Math.round(room / 2));
  await window.vuzoPlaceOnTop({ width, height, left, top });
}

/** At the top right, where it covers least. */
export async function placeInCorner(onTop: Window, size: { width: number; height: number }): Promise<void> {
  const [width, height] = [size.width + frameOf(onTop).width, size.height + frameOf(onTop).height];
  await window.vuzoPlaceOnTop({ width, height, left: window.screen.availWidth - width - 16, top: 16 });
}
