/// <reference types="@journeyapps/wa-sqlite" />

declare module "@journeyapps/wa-sqlite/src/FacadeVFS.js" {
  /** What the package leaves out of its own types. An overriding method may be asynchronous. */
  export class FacadeVFS implements SQLiteVFS {
    constructor(name: string, module: object);
    name: string;
    close(): void;
    isReady(): boolean;
    /**
     * Asked by the package's asynchronous build before it calls a method, to decide whether the
     * result has to be awaited.
     */
    hasAsyncMethod(methodName: string): boolean;
    /**
     * This and the methods below return an SQLite result code, not the value asked for. Values go
     * out through the `DataView` or are read into the `Uint8Array` that the caller passes.
     */
    jOpen(name: string | null, file: number, flags: number, outFlags: DataView): number | Promise<number>;
    jDelete(name: string, syncDirectory: number): number | Promise<number>;
    jAccess(name: string, flags: number, result: DataView): number | Promise<number>;
    jClose(file: number): number | Promise<number>;
    jRead(file: number, target: Uint8Array, position: number): number | Promise<number>;
    jWrite(file: number, source: Uint8Array, position: number): number | Promise<number>;
    jTruncate(file: number, size: number): number | Promise<number>;
    jSync(file: number, flags: number): number | Promise<number>;
    jFileSize(file: number, result: DataView): number | Promise<number>;
    jLock(file: number, lockType: number): number | Promise<number>;
    jUnlock(file: number, lockType: number): number | Promise<number>;
  }
  // Merges with the class of the same name, so that it has the members of `SQLiteVFS` without
  // repeating them. Without it `implements` would demand a declaration of each.
  export interface FacadeVFS extends SQLiteVFS {}
}
