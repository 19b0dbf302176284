export * from "@/common/node/encodeFileName";
