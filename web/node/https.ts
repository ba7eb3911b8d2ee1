export { Agent, createServer, default, request } from './http.ts';
