/** A drawn X-ray of three molars, of 12 bits. */
export function drawXray(width: number, height: number): Uint16Array {
  const teeth = [0.2, 0.5, 0.8].map((x) => ({ x: x * width, crown: 0.34 * height }));
  return Uint16Array.from({ length: width * height }, (_, at) => {
    const [x, y] = [at % width, Math.floor(at / width)];
    const gum = 0.55 * height + 12 * Math.sin(x / 40);
    // The jaw's bone shows a fine mesh.
    let density = y > gum ? 900 + 160 * Math.sin(x / 3) * Math.sin(y / 4) : 260;
    for (const tooth of teeth)
      density = Math.max(density, toothAt(x - tooth.x, y - tooth.crown, width, height));
    const grain = ((at * 2654435761) >>> 20) % 90;
    return Math.round(density) + grain;
  });
}

/** The density at a place beside the middle of a tooth's crown: enamel, dentine, and the dark pulp within. */
function toothAt(x: number, y: number, width: number, height: number): number {
  const crown = ellipse(x, y, 0.125 * width, 0.2 * height);
  const roots = [-1, 1].map((side) =>
    ellipse(x - side * 0.06 * width, y - 0.28 * height, 0.045 * width, 0.32 * height),
  );
  const canals = [-1, 1].map((side) =>
    ellipse(x - side * 0.06 * width, y - 0.26 * height, 0.01 * width, 0.26 * height),
  );
  const pulp = ellipse(x, y - 0.04 * height, 0.05 * width, 0.05 * height);
  if (Math.min(pulp, ...canals) < 1) return 1300;
  if (crown < 1) return crown > 0.72 && y < 0.08 * height ? 3500 : 2500;
  return Math.min(...roots) < 1 ? 2100 : 0;
}

/** Below 1 inside of the ellipse. */
const ellipse = (x: number, y: number, across: number, down: number) => (x / across) ** 2 + (y / down) ** 2;
