type Destination = { readonly parentId: string; readonly spaceId: string };

/** Renames and moves that are on their way to the server. Nothing depends on them after a restart: the rows tell what is left to do. */
export class WatchEventStore {
  private readonly renames = new Map<string, string>();
  private readonly moves = new Map<string, Destination>();

  setRenameEvent(fileId: string, newName: string): void {
    this.renames.set(fileId, newName);
  }

  getRenameEvent(fileId: string): string | undefined {
    return this.renames.get(fileId);
  }

  hasRenameEvent(fileId: string): boolean {
    return this.renames.has(fileId);
  }

  deleteRenameEvent(fileId: string): void {
    this.renames.delete(fileId);
  }

  setMoveEvent(fileId: string, parentId: string, spaceId: string): void {
    this.moves.set(fileId, { parentId, spaceId });
  }

  getMoveEvent(fileId: string): Destination | undefined {
    return this.moves.get(fileId);
  }

  hasMoveEvent(fileId: string): boolean {
    return this.moves.has(fileId);
  }

  deleteMoveEvent(fileId: string): void {
    this.moves.delete(fileId);
  }

  hasMoveOrRenameEven(fileId: string): boolean {
    return this.renames.has(fileId) || this.moves.has(fileId);
  }
}
