export { Buffer, constants, kMaxLength } from 'buffer';
