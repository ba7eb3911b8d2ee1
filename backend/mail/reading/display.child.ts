import { type Segment, segmentOf } from '../mailboxes/mailbox.ts';
import type { DisplayAnswer } from './display.ts';
import { renderSegments } from './render.ts';

// The first run compiles the code, which is better done before the message arrives.
renderSegments([
  segmentOf('<style>p { color: red }</style><p style="margin:0"><a href="https://a.b">c</a>', true),
]);

process.on('message', (segments: Segment[]) => {
  let answer: DisplayAnswer;
  try {
    answer = { ok: true, content: renderSegments(segments) };
  } catch (error) {
    answer = { ok: false, error: (error as Error).message };
  }
  process.send?.(answer);
});
