/**
 * Follows a drag along one axis and reports its distance from the start. `onEnd` runs once, also when the drag is
 * cancelled or the window loses the focus.
 */
export function trackPointerDrag(
  element: HTMLElement,
  start: { pointerId: number; clientX: number; clientY: number },
  axis: 'x' | 'y',
  onMove: (distance: number) => void,
  onEnd: () => void,
): void {
  const coordinate = axis === 'x' ? 'clientX' : 'clientY';
  const origin = start[coordinate];
  // The overlay keeps what lies under the pointer from reacting to it.
  const overlay = document.body.appendChild(document.createElement('div'));
  overlay.style.cssText = `position: fixed; inset: 0; z-index: 1000; cursor: ${axis === 'x' ? 'col' : 'row'}-resize`;
  const listeners = new AbortController();
  const { signal } = listeners;
  const end = () => {
    listeners.abort();
    overlay.remove();
    onEnd();
  };
  element.setPointerCapture(start.pointerId);
  addEventListener('pointermove', (event) => onMove(event[coordinate] - origin), { signal });
  for (const type of ['pointerup', 'pointercancel', 'lostpointercapture', 'blur']) {
    addEventListener(type, end, { signal });
  }
}
