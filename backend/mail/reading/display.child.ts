import { serveProcess } from '../../core/processes/process.ts';
import { segmentOf } from '../mailboxes/mailbox.ts';
import { renderSegments } from './render.ts';

// The first run compiles the code, which is better done before the message arrives.
renderSegments([
  segmentOf('<style>p { color: red }</style><p style="margin:0"><a href="https://a.b">c</a>', true),
]);

export const displayTasks = serveProcess({ render: renderSegments });
