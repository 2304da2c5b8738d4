/** A picture held in its encoded form; a new size or format is made when asked for. */
export interface Picture {
  readonly width: number;
  readonly height: number;
  readonly empty: boolean;
  resize(width: number): Promise<Picture>;
  toPng(): Promise<Uint8Array>;
  toJpeg(quality: number): Promise<Uint8Array>;
}

export interface Pictures {
  fromBytes(bytes: Uint8Array): Promise<Picture>;
  fromFile(path: string): Promise<Picture>;
}
