/*
 * Allows a download when the operation is listed and the role is not preview-only; a missing role
 * forbids nothing.
 */
import type { RoleInfo } from "@/common/contract/rights";
import { AuthType, OperationCodes } from "@/renderer/items/DriveConstants";

export const mayDownload = ({ allow_operations, role }: RoleInfo): boolean =>
  allow_operations.includes(OperationCodes.kOperation_SpaceFileDownload) && role?.auth !== AuthType.kPreviewOnly;
