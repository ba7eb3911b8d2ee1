import { z } from 'zod';
import type { AiImage, AiToolCall, AiToolOutput, AiToolSpec } from './models/turn.ts';

/** Who offers a tool: the runner of the practice's own executors, the MCP server, and the dictation. */
export type ToolHost = 'runner' | 'mcp' | 'fill';

export interface ToolAnswer {
  text: string;
  isError?: boolean;
  images?: AiImage[];
}

interface Declaration<Shape extends z.ZodRawShape, Context> {
  title: string;
  /** For the model. */
  description: string;
  /** "repeatable" writes, and does nothing more the second time. */
  hints: 'read' | 'write' | 'repeatable';
  offered: readonly ToolHost[];
  /** Describe each argument for the model: `z.string().describe('…')`. */
  input: Shape;
  run(input: z.output<z.ZodObject<Shape>>, context: Context): ToolAnswer | Promise<ToolAnswer>;
}

export interface AiTool<Context> {
  readonly name: string;
  readonly title: string;
  readonly description: string;
  readonly hints: 'read' | 'write' | 'repeatable';
  readonly offered: readonly ToolHost[];
  readonly input: z.ZodObject;
  run(input: Record<string, unknown>, context: Context): ToolAnswer | Promise<ToolAnswer>;
}

/** Declares a tool that language models can call. Its schema, its place in lists and its checks derive from this. */
export function tool<Context, Shape extends z.ZodRawShape = Record<never, never>>(
  name: string,
  declaration: Declaration<Shape, Context>,
): AiTool<Context> {
  return { ...declaration, name, input: z.object(declaration.input) } as unknown as AiTool<Context>;
}

export const specOf = ({ name, description, input }: AiTool<never>): AiToolSpec => ({
  name,
  description,
  schema: schemaOf(input),
});

/** The JSON Schema of a tool's arguments. */
export function schemaOf(input: z.ZodType): Record<string, unknown> {
  const { $schema, ...schema } = z.toJSONSchema(input, { io: 'input', target: 'draft-7' });
  return schema;
}

/** Runs a model's call of one of these tools. What the model did wrong comes back as a text for it. */
export async function callTool<Context>(
  tools: readonly AiTool<Context>[],
  call: AiToolCall,
  context: Context,
): Promise<AiToolOutput> {
  const answer = await answerOf(tools, call, context);
  return { callId: call.id, name: call.name, isError: false, images: [], ...answer };
}

async function answerOf<Context>(
  tools: readonly AiTool<Context>[],
  { name, args, badArgs }: AiToolCall,
  context: Context,
): Promise<ToolAnswer> {
  if (badArgs)
    return failed('The arguments of this call are not valid JSON: call the tool again with a JSON object.');
  const called = tools.find((each) => each.name === name);
  if (!called) return failed(`There is no tool "${name}" here.`);
  const { data, error } = called.input.safeParse(args);
  if (error) return failed(z.prettifyError(error));
  return called.run(data, context);
}

export const failed = (text: string): ToolAnswer => ({ text, isError: true });
