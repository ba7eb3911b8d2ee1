import { type ComponentProps, useLayoutEffect, useRef } from 'react';

/** The live picture of a stream, with its sound unless it is muted. */
export function VideoPicture({ stream, ...video }: { stream: MediaStream } & ComponentProps<'video'>) {
  const element = useRef<HTMLVideoElement>(null);
  useLayoutEffect(() => {
    element.current!.srcObject = stream;
  }, [stream]);
  return <video ref={element} autoPlay playsInline {...video} />;
}
