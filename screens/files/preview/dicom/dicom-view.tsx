/*
 * Sends a file to the back end for decoding, then shows the picture with zoom, movement and
 * turning. `DicomView` waits for the pixels, and `Picture` keeps the display state, the rotation
 * and the placement. Only the display state changes the canvas's pixels. Turning, mirroring,
 * zooming and moving are a CSS transform, worked out at each render from the placement and the
 * measured room.
 */
import { useElementSize, useMergedRef } from '@mantine/hooks';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type DecodedImage, unpackImage } from '#shared/imaging/decoded-image.ts';
import { viewOfFile, viewOfState } from '#shared/imaging/grey-table.ts';
import { upload } from '../../../data/operations.ts';
import { ExplainedError } from '../../../data/refusals.ts';
import { Loading } from '../../../ui/pages/states.tsx';
import type { ViewerProps } from '../viewer.ts';
import classes from './dicom.module.css';
import { DicomPanel } from './dicom-panel.tsx';
import { draw } from './draw.ts';
import { explainImageProblem } from './problems.ts';
import { bound, fit, type Placement, transformOf, zoomAt } from './viewport.ts';

interface Shown {
  image: DecodedImage;
  pixels: Uint8Array;
}

/** A quick look at an X-ray or ultrasound image. The back end decodes it, because the codecs don't run in our pages. */
export function DicomView({ blob, name, onUnreadable }: ViewerProps) {
  const [shown, setShown] = useState<Shown | null>(null);
  useEffect(() => {
    // A decoding that ends after the blob has changed or the view has gone must not replace the
    // newer picture or report its error.
    let isWanted = true;
    decode(blob).then(
      (decoded) => isWanted && setShown(decoded),
      (error) => isWanted && onUnreadable(error),
    );
    return () => {
      isWanted = false;
    };
  }, [blob]);
  return shown ? <Picture {...shown} name={name} /> : <Loading />;
}

/**
 * A problem named by the back end becomes an `ExplainedError`, for which the preview offers no
 * retry, as the same file would fail again.
 */
async function decode(blob: Blob): Promise<Shown> {
  const { header, pixels } = unpackImage(await (await upload('decode-image', {}, blob)).arrayBuffer());
  if ('problem' in header) throw new ExplainedError(explainImageProblem(header.problem));
  return { image: header, pixels };
}

function Picture({ image, pixels, name }: Shown & { name: string }) {
  const { t } = useTranslation();
  // Starts with `im0` where the file has it, otherwise with the first state. Without states the
  // grey view comes from the file itself.
  const [state, setState] = useState(() => image.states.find(({ key }) => key === 'im0') ?? image.states[0]);
  const [rotation, setRotation] = useState(state?.rotation ?? 0);
  const isMirrored = state?.isMirrored ?? false;
  const canvas = useRef<HTMLCanvasElement>(null);
  // Drawn before the browser paints, so a newly chosen state never flashes with the old greys.
  useLayoutEffect(() => {
    const { grey } = image;
    draw(canvas.current!, image, pixels, grey && (state ? viewOfState(grey, state) : viewOfFile(grey)));
  }, [image, pixels, state]);

  const { ref: measured, ...room } = useElementSize<HTMLDivElement>();
  const viewport = useRef<HTMLDivElement>(null);
  // The size as seen on screen. An image of 1000 by 600 turned by 90 degrees takes 600 by 1000,
  // and fitting and bounding must use that.
  const size = rotation % 180 ? { width: image.height, height: image.width } : image;
  /** Null while the image is fitted, also when the window changes its size. */
  const [moved, setMoved] = useState<Placement | null>(null);
  // A stored placement is bounded again at each render, because the room may have changed since it
  // was set.
  const placed = moved ? bound(moved, size, room) : fit(size, room);
  // Without a point it zooms around the middle. The 1:1 button passes the inverse of the current
  // zoom: at 0.5 the factor is 2, which gives 1. An image whose fitted zoom is above 1 stays
  // fitted, since `zoomAt` goes no lower.
  const zoom = (factor: number, at = { x: room.width / 2, y: room.height / 2 }) =>
    setMoved((now) => zoomAt(now ?? fit(size, room), factor, at, size, room));
  const move = (x: number, y: number) =>
    setMoved((now) => {
      // The first movement starts from the fitted placement. Along a side that fits into the room,
      // `bound` centres the image again and the movement has no effect.
      const from = now ?? fit(size, room);
      return bound({ ...from, x: from.x + x, y: from.y + y }, size, room);
    });
  const turn = (degrees: number) => {
    // Adding 360 keeps the result from going negative: from 0, a turn by -90 gives 270.
    setRotation((rotation + degrees + 360) % 360);
    setMoved(null);
  };
  const keys: Record<string, () => void> = {
    '+': () => zoom(1.25),
    '-': () => zoom(0.8),
    '0': () => setMoved(null),
    // The arrows move the view, so the image goes the opposite way.
    ArrowLeft: () => move(40, 0),
    ArrowRight: () => move(-40, 0),
    ArrowUp: () => move(0, 40),
    ArrowDown: () => move(0, -40),
  };
  // React listens to the wheel passively, and the page would scroll as well.
  const onWheel = useRef<(event: WheelEvent) => void>(null);
  // Replaced at each render, so that the listener below, attached only once, works with the
  // current size and room.
  onWheel.current = (event) => {
    event.preventDefault();
    // The exponent makes equal steps cancel out: a `deltaY` of -100 enlarges by about 1.17, and
    // 100 shrinks by the same ratio.
    zoom(Math.exp(-event.deltaY * 0.0016), { x: event.offsetX, y: event.offsetY });
  };
  useEffect(() => {
    const element = viewport.current!;
    const listen = (event: WheelEvent) => onWheel.current?.(event);
    element.addEventListener('wheel', listen, { passive: false });
    return () => element.removeEventListener('wheel', listen);
  }, []);

  return (
    <div className={classes.view}>
      <div
        ref={useMergedRef(viewport, measured)}
        className={classes.viewport}
        role="img"
        aria-label={name}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard moves and enlarges the image
        tabIndex={0}
        onKeyDown={(event) => {
          // Combinations with Ctrl or Cmd are left to the browser, such as its own page zoom.
          if (!keys[event.key] || event.ctrlKey || event.metaKey) return;
          event.preventDefault();
          keys[event.key]!();
        }}
        onPointerDown={(event) =>
          event.button !== 2 && event.currentTarget.setPointerCapture(event.pointerId)
        }
        onPointerMove={(event) =>
          event.currentTarget.hasPointerCapture(event.pointerId) && move(event.movementX, event.movementY)
        }
      >
        <canvas
          ref={canvas}
          style={{
            transform: transformOf(image, placed, { rotation, isMirrored }),
            visibility: room.width > 2 && room.height > 2 ? 'visible' : 'hidden',
          }}
        />
      </div>
      <DicomPanel
        image={image}
        state={state}
        onState={(chosen) => {
          setState(chosen);
          // A state brings its own rotation, which replaces what the user had turned. The zoom and
          // position stay.
          setRotation(chosen.rotation);
        }}
        onTurn={turn}
        onFit={() => setMoved(null)}
        onFullSize={() => zoom(1 / placed.zoom)}
      />
      {image.isIncomplete && (
        <div role="status" className={classes.incomplete}>
          {t('dicomViewer.incomplete', 'Image incomplète : le fichier s’arrête avant la fin.')}
        </div>
      )}
    </div>
  );
}
