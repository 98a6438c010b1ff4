export interface OcrText {
  readonly id: string;
  readonly sourceName: string;
  readonly textContent: string;
  readonly engine: string;
  /** Empty: not sorted into a category. */
  readonly category: string;
  readonly charCount: number;
  readonly pageCount: number;
  readonly createdAt: string;
  readonly usageCount: number;
}

export interface OcrTextPage {
  readonly items: readonly OcrText[];
  readonly total: number;
}

export interface OcrUsage {
  readonly id: string;
  readonly path: string;
  readonly usedAt: string;
}

export interface OcrTextDetail {
  readonly text: OcrText;
  readonly usages: readonly OcrUsage[];
}

export interface OcrCategory {
  readonly category: string;
  readonly count: number;
}

export interface OcrTextPatch {
  readonly textContent?: string;
  readonly sourceName?: string;
  readonly category?: string;
}

export interface OcrTextUse {
  readonly workspaceId: string | null;
  readonly nodeId: string | null;
  readonly path: string;
}

/** A text recognised on this computer; the picture is never sent. */
export interface OcrClientResult {
  readonly sourceFileName: string;
  readonly textContent: string;
  /** JSON text. */
  readonly modelManifest: string;
  readonly durationMs: number;
}

export interface LocalRecognition {
  readonly text: string;
  readonly charCount: number;
  readonly engine: 'macos-vision';
  readonly ms: number;
  readonly archived: boolean;
  readonly taskId?: string;
}
