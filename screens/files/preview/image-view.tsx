/*
 * Shows a blob through an object URL and learns its natural size from the load event. Until then
 * there are no buttons and the picture has no width. Each render works out the scale anew from the
 * free room, the rotation and the zoom. Printing hands over the same `img` element with the
 * rotation, but not the zoom.
 */
import { useElementSize } from '@mantine/hooks';
import { IconPrinter, IconRotateClockwise, IconZoomIn, IconZoomOut } from '@tabler/icons-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ExplainedError } from '../../data/refusals.ts';
import { ImagePrintDialog } from './image-print-dialog.tsx';
import classes from './preview.module.css';
import { PreviewButton, ViewerActions } from './preview-frame.tsx';
import type { ViewerProps } from './viewer.ts';

/**
 * Zoom starts at 1 and doubles or halves, so it takes only the values 1, 2, 4 and 8. The buttons
 * can therefore test their limits by equality.
 */
const MAX_ZOOM = 8;

/** A picture, fitted to the view. It can be enlarged, and is printed as it is turned. */
export function ImageView({ blob, name, patientId, onUnreadable }: ViewerProps) {
  const { t } = useTranslation();
  const image = useRef<HTMLImageElement>(null);
  // The URL is made and revoked by one effect, so a new blob or an unmount releases the old one.
  useEffect(() => {
    const url = URL.createObjectURL(blob);
    image.current!.src = url;
    return () => URL.revokeObjectURL(url);
  }, [blob]);
  const room = useElementSize();
  const [size, setSize] = useState<{ width: number; height: number } | null>(null);
  const [rotation, setRotation] = useState(0);
  const [zoom, setZoom] = useState(1);
  const [isPrinting, setPrinting] = useState(false);

  const { width = 1, height = 1 } = size ?? {};
  const [across, down] = rotation % 180 ? [height, width] : [width, height];
  // The 1 stops a small picture from being enlarged at zoom 1. For example, 4000 × 3000 turned by
  // 90 degrees is 3000 across and 4000 down; in a room of 900 × 800 it fits at min(1, 0.3, 0.2) =
  // 0.2. Zoom 2 makes that 0.4, so the box is 1200 × 1600 and the `img`, which CSS turns without
  // changing its layout, is 1600 wide.
  const scale = Math.min(1, room.width / across, room.height / down) * zoom;
  return (
    <>
      {size && (
        <ViewerActions>
          <PreviewButton
            icon={IconZoomOut}
            label={t('preview.zoomOut', 'Réduire')}
            disabled={zoom === 1}
            onClick={() => setZoom(zoom / 2)}
          />
          <PreviewButton
            icon={IconZoomIn}
            label={t('preview.zoomIn', 'Agrandir')}
            disabled={zoom === MAX_ZOOM}
            onClick={() => setZoom(zoom * 2)}
          />
          <PreviewButton
            icon={IconRotateClockwise}
            label={t('preview.rotate', 'Tourner')}
            onClick={() => setRotation((rotation + 90) % 360)}
          />
          <PreviewButton
            icon={IconPrinter}
            label={t('commonButtons.print', 'Imprimer')}
            onClick={() => setPrinting(true)}
          />
        </ViewerActions>
      )}
      <div ref={room.ref} className={classes.picture}>
        <div style={{ width: Math.floor(across * scale), height: Math.floor(down * scale) }}>
          <img
            ref={image}
            alt={name}
            style={{ width: size ? width * scale : 0, rotate: `${rotation}deg` }}
            onLoad={({ currentTarget }) =>
              setSize({ width: currentTarget.naturalWidth, height: currentTarget.naturalHeight })
            }
            onError={() =>
              onUnreadable(new ExplainedError(t('preview.imageDamaged', 'Cette image est illisible.')))
            }
          />
        </div>
      </div>
      {isPrinting && (
        <ImagePrintDialog
          image={image.current!}
          isPhoto={blob.type === 'image/jpeg'}
          {...{ name, rotation, patientId }}
          onClose={() => setPrinting(false)}
        />
      )}
    </>
  );
}
