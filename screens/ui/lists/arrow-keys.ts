/*
 * Moves the focus to the nearest element in the direction of the pressed arrow key, measured by
 * positions on screen.
 */
import type { KeyboardEvent } from 'react';

const directions: Record<string, [right: number, down: number]> = {
  ArrowRight: [1, 0],
  ArrowLeft: [-1, 0],
  ArrowDown: [0, 1],
  ArrowUp: [0, -1],
};

/** Arrow-key navigation for a list or grid of buttons or links. */
export function moveFocus(event: KeyboardEvent<HTMLElement>, among = 'a, button'): void {
  const direction = directions[event.key];
  const here = document.activeElement?.getBoundingClientRect();
  if (!direction || !here) return;
  event.preventDefault();
  const [right, down] = direction;
  const distances = [...event.currentTarget.querySelectorAll<HTMLElement>(among)].map((there) => {
    const { x, y } = there.getBoundingClientRect();
    // Along is negative behind the focused element and zero for itself, so both drop out.
    const [across, along] = right ? [y - here.y, (x - here.x) * right] : [x - here.x, (y - here.y) * down];
    // Sideways offset counts fourfold: 100 px straight ahead beats 40 px ahead and 20 px aside,
    // which scores 120.
    return { there, distance: along > 0 ? along + 4 * Math.abs(across) : Infinity };
  });
  const [next] = distances
    .filter(({ distance }) => distance < Infinity)
    .sort((one, other) => one.distance - other.distance);
  next?.there.focus();
}
