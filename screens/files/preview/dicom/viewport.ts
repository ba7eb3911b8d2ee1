/** Where the image lies in its viewport: its top left corner, and the size of one of its pixels. */
export interface Placement {
  x: number;
  y: number;
  zoom: number;
}
export interface Size {
  width: number;
  height: number;
}

const MARGIN = 0.95;
const LARGEST_ZOOM = 8;

/** Shows the whole image in the middle. */
export function fit(image: Size, room: Size): Placement {
  const zoom = Math.min(room.width / image.width, room.height / image.height) * MARGIN;
  return bound({ x: 0, y: 0, zoom }, image, room);
}

/** Enlarges or shrinks the image around a point, which stays where it is. */
export function zoomAt(
  view: Placement,
  factor: number,
  at: { x: number; y: number },
  image: Size,
  room: Size,
) {
  const least = fit(image, room).zoom;
  const zoom = Math.min(Math.max(view.zoom * factor, least), Math.max(LARGEST_ZOOM, least));
  const ratio = zoom / view.zoom;
  return bound({ x: at.x - (at.x - view.x) * ratio, y: at.y - (at.y - view.y) * ratio, zoom }, image, room);
}

/** Centres the image where it is smaller than its viewport, and leaves no gap beside it where it is larger. */
export function bound({ x, y, zoom }: Placement, image: Size, room: Size): Placement {
  const place = (offset: number, size: number, space: number) =>
    size * zoom <= space ? (space - size * zoom) / 2 : Math.min(0, Math.max(space - size * zoom, offset));
  return { x: place(x, image.width, room.width), y: place(y, image.height, room.height), zoom };
}

export interface Orientation {
  isMirrored: boolean;
  /** Clockwise, a multiple of 90 degrees. */
  rotation: number;
}

/** The CSS transform that mirrors and turns an upright image around its middle, and then puts it into its place. */
export function transformOf(
  { width, height }: Size,
  { x, y, zoom }: Placement,
  { isMirrored, rotation }: Orientation,
): string {
  const [across, down] = rotation % 180 ? [height, width] : [width, height];
  return [
    `translate(${x}px, ${y}px) scale(${zoom}) translate(${across / 2}px, ${down / 2}px)`,
    `rotate(${rotation}deg) scaleX(${isMirrored ? -1 : 1}) translate(${-width / 2}px, ${-height / 2}px)`,
  ].join(' ');
}
