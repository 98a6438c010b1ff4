/** One request to a model, whatever form it came in. */
export interface Turn {
  /** the last thing that the user said */
  readonly prompt: string;
  readonly tools: readonly ToolSpec[];
  /** what the model has done about it so far */
  readonly steps: readonly Step[];
}

export interface ToolSpec {
  readonly name: string;
  /** names of its parameters */
  readonly parameters: readonly string[];
}

export interface Step {
  readonly tool: string;
  readonly result: string;
}

interface ToolCall {
  readonly name: string;
  readonly input: Readonly<Record<string, unknown>>;
}

export interface ModelReply {
  readonly text: string;
  readonly call?: ToolCall;
}
