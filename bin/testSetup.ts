// Logic tests run in Node, which has no unhandled-rejection crash screen: keep them as strict as the page.
process.on('unhandledRejection', (reason) => {
  throw reason
})
